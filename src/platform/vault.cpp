#include "platform/vault.h"

#include "base/text.h"

#include <memory>

#include <libsecret/secret.h>

namespace pelisto::platform {
namespace {

constexpr SecretSchema kSchema{
    .name = "org.freedesktop.Secret.Generic",
    .flags = SECRET_SCHEMA_DONT_MATCH_NAME,
    .attributes = {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"username", SECRET_SCHEMA_ATTRIBUTE_STRING}},
};

constexpr std::unexpected<VaultError> kRefused{VaultError{}};

struct Release {
    void operator()(GMainContext* context) const {
        while (g_main_context_iteration(context, FALSE)) continue;  // farewells, which hold the connection
        g_main_context_pop_thread_default(context);
        g_main_context_unref(context);
    }
    void operator()(SecretService* service) const { g_object_unref(service); }
    void operator()(GHashTable* attributes) const { g_hash_table_unref(attributes); }
    void operator()(GList* items) const { g_list_free_full(items, g_object_unref); }
    void operator()(SecretValue* value) const { secret_value_unref(value); }
};
template <class T>
using Owned = std::unique_ptr<T, Release>;

// One entry, for the length of one call: a connection that is kept would be of no use any more once the
// keyring or the desktop's session has been started again.
class Entry {
public:
    explicit Entry(const std::string& name)
        : context_(g_main_context_new()),
          attributes_(
              secret_attributes_build(&kSchema, "service", "Pelisto", "username", name.c_str(), nullptr)) {
        g_main_context_push_thread_default(context_.get());
        service_.reset(secret_service_open_sync(SECRET_TYPE_SERVICE, nullptr, SECRET_SERVICE_OPEN_SESSION,
                                                nullptr, nullptr));
    }

    // Empty where there is none. The person may be asked to unlock it. The library's own look-up and removal
    // pass over what is locked, as if it were not there.
    Result<Owned<GList>, VaultError> find() const {
        constexpr auto kFlags = static_cast<SecretSearchFlags>(SECRET_SEARCH_ALL | SECRET_SEARCH_UNLOCK |
                                                               SECRET_SEARCH_LOAD_SECRETS);
        if (!service_) return kRefused;
        GError* error = nullptr;
        Owned<GList> items(
            secret_service_search_sync(service_.get(), &kSchema, attributes_.get(), kFlags, nullptr, &error));
        if (!error) return items;
        g_error_free(error);
        return kRefused;
    }

    bool write(const std::string& secret) const {
        const Owned<SecretValue> value(
            secret_value_new(secret.data(), static_cast<gssize>(secret.size()), "text/plain"));
        return service_ &&
               secret_service_store_sync(service_.get(), &kSchema, attributes_.get(),
                                         SECRET_COLLECTION_DEFAULT, "Pelisto", value.get(), nullptr, nullptr);
    }

private:
    Owned<GMainContext> context_;  // gets the events of this connection; nobody reads those of the process
    Owned<GHashTable> attributes_;
    Owned<SecretService> service_;
};

}  // namespace

Result<std::optional<std::string>, VaultError> read_secret(const std::string& name) {
    const Entry entry(name);
    const auto items = entry.find();
    if (!items) return kRefused;
    if (!*items) return std::nullopt;
    const Owned<SecretValue> value(secret_item_get_secret(SECRET_ITEM((*items)->data)));
    if (!value) return kRefused;  // it is still locked
    gsize size = 0;
    const char* bytes = secret_value_get(value.get(), &size);
    std::string secret(bytes, size);
    if (!is_utf8(secret)) return kRefused;
    return secret;
}

Result<void, VaultError> write_secret(const std::string& name, const std::string& secret) {
    if (!Entry(name).write(secret)) return kRefused;
    return {};
}

Result<void, VaultError> remove_secret(const std::string& name) {
    const Entry entry(name);
    const auto items = entry.find();
    if (!items) return kRefused;
    for (const GList* item = items->get(); item; item = item->next) {
        if (!secret_item_delete_sync(SECRET_ITEM(item->data), nullptr, nullptr)) return kRefused;
    }
    return {};
}

}  // namespace pelisto::platform
