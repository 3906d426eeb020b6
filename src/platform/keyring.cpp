#include "platform/keyring.h"

#include "base/text.h"

#include <memory>
#include <string_view>

#include <libsecret/secret.h>

namespace pelisto::platform {
namespace {

constexpr SecretSchema kSchema{
    .name = "org.freedesktop.Secret.Generic",
    .flags = SECRET_SCHEMA_DONT_MATCH_NAME,
    .attributes = {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"username", SECRET_SCHEMA_ATTRIBUTE_STRING}},
};

struct Release {
    void operator()(GMainContext* context) const {
        while (g_main_context_iteration(context, FALSE)) continue;  // farewells, which hold the connection
        g_main_context_pop_thread_default(context);
        g_main_context_unref(context);
    }
    void operator()(GDBusConnection* bus) const { g_object_unref(bus); }
    void operator()(SecretService* service) const { g_object_unref(service); }
    void operator()(SecretCollection* collection) const { g_object_unref(collection); }
    void operator()(GHashTable* attributes) const { g_hash_table_unref(attributes); }
    void operator()(GList* items) const { g_list_free_full(items, g_object_unref); }
    void operator()(SecretValue* value) const { secret_value_unref(value); }
    void operator()(SecretPrompt* question) const { g_object_unref(question); }
    void operator()(GVariant* answer) const { g_variant_unref(answer); }
    void operator()(GError* error) const { g_error_free(error); }
};
template <class T>
using Owned = std::unique_ptr<T, Release>;

// Nobody on the bus has that name, and nobody can be started for it.
bool is_missing(const Owned<GError>& error) {
    return g_error_matches(error.get(), G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN) != FALSE;
}

// What the library says of a call that failed, if it says anything.
std::unexpected<ProtectionError> refusal(const Owned<GError>& error = nullptr) {
    if (is_missing(error)) {
        return std::unexpected(
            ProtectionError("there is no keyring. Debian has one in gnome-keyring and libpam-gnome-keyring"));
    }
    std::string text = "the keyring can't be used";
    if (error) text.append(": ").append(error->message);
    return std::unexpected(ProtectionError(std::move(text)));
}

std::unexpected<ProtectionError> left_locked() {
    return std::unexpected(ProtectionError("the keyring is locked"));
}

bool has_locked(const Owned<GList>& items) {
    for (const GList* item = items.get(); item; item = item->next) {
        if (secret_item_get_locked(SECRET_ITEM(item->data))) return true;
    }
    return false;
}

bool is_open(const Owned<SecretCollection>& keyring) {
    return keyring && !secret_collection_get_locked(keyring.get());
}

// By which programs find the keyring of any desktop.
constexpr const char* kName = "org.freedesktop.secrets";

// KDE's keyring has the common name only while it runs, and the bus doesn't start it for that one: a question
// under its own name does. Whether there is such a keyring.
bool start_kde_keyring(GDBusConnection* bus) {
    for (const std::string name : {"kwalletd6", "kwalletd5"}) {
        GError* error = nullptr;
        const Owned<GVariant> answer(g_dbus_connection_call_sync(
            bus, ("org.kde." + name).c_str(), ("/modules/" + name).c_str(), "org.kde.KWallet", "isEnabled",
            nullptr, nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, &error));
        if (!is_missing(Owned<GError>(error))) return true;
    }
    return false;
}

// One entry, for the length of one call: a connection that is kept would be of no use any more once the
// keyring or the desktop's session has been started again.
class Entry {
public:
    Entry(const std::string& name, std::atomic<bool>& is_left_locked)
        : is_left_locked_(is_left_locked),
          context_(g_main_context_new()),
          attributes_(
              secret_attributes_build(&kSchema, "service", "Pelisto", "username", name.c_str(), nullptr)) {
        g_main_context_push_thread_default(context_.get());
        GError* error = nullptr;
        bus_.reset(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, &error));
        if (bus_) {
            // Else a session that ends during the call would take this process with it.
            g_dbus_connection_set_exit_on_close(bus_.get(), FALSE);
            open_service();
            if (is_missing(no_service_) && start_kde_keyring(bus_.get())) open_service();
        } else {
            no_service_.reset(error);
        }
    }

    // Empty where there is none; never one that is locked. The library's own look-up and removal pass over
    // what is locked, as if it were not there.
    Result<Owned<GList>, ProtectionError> find() {
        if (!service_) return refusal(no_service_);
        auto items = search();
        if (!items || !has_locked(*items)) return items;
        if (is_left_locked_) return left_locked();
        unlock(items->get());
        items = search();
        if (!items) return items;
        is_left_locked_ = has_locked(*items);
        if (is_left_locked_) return left_locked();
        return items;
    }

    Result<void, ProtectionError> write(const std::string& secret) {
        if (!service_) return refusal(no_service_);
        if (const auto keyring = default_keyring(); !is_open(keyring)) {
            if (is_left_locked_) return left_locked();
            open(keyring);
            is_left_locked_ = !is_open(default_keyring());
            if (is_left_locked_) return left_locked();
        }

        const Owned<SecretValue> value(
            secret_value_new(secret.data(), static_cast<gssize>(secret.size()), "text/plain"));
        GError* error = nullptr;
        const bool is_kept =
            secret_service_store_sync(service_.get(), &kSchema, attributes_.get(), SECRET_COLLECTION_DEFAULT,
                                      "Pelisto", value.get(), nullptr, &error);
        if (!is_kept) return refusal(Owned<GError>(error));
        return {};
    }

private:
    void open_service() {
        GError* error = nullptr;
        service_.reset(secret_service_open_sync(SECRET_TYPE_SERVICE, nullptr, SECRET_SERVICE_OPEN_SESSION,
                                                nullptr, &error));
        no_service_.reset(error);
    }

    Owned<SecretCollection> default_keyring() const {
        return Owned<SecretCollection>(secret_collection_for_alias_sync(
            service_.get(), SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, nullptr, nullptr));
    }

    // Where there is none, the person is asked for a password for a new one.
    void open(const Owned<SecretCollection>& keyring) const {
        if (keyring) {
            const GList only{.data = keyring.get()};
            unlock(&only);
        } else {
            ask_person("CreateCollection",
                       g_variant_new_parsed(
                           "({'org.freedesktop.Secret.Collection.Label': <'Default keyring'>}, 'default')"),
                       "(oo)");
        }
    }

    void unlock(const GList* locked) const {
        GVariantBuilder paths;
        g_variant_builder_init(&paths, G_VARIANT_TYPE("ao"));
        for (; locked; locked = locked->next)
            g_variant_builder_add(&paths, "o", g_dbus_proxy_get_object_path(G_DBUS_PROXY(locked->data)));
        ask_person("Unlock", g_variant_new("(ao)", &paths), "(aoo)");
    }

    // For what the person may have to allow, and may refuse. The library's own way waits for ever where the
    // keyring ends meanwhile, and where that of KDE tells a refusal in another way than it expects.
    void ask_person(const char* method, GVariant* wanted, const char* answer_type) const {
        const Owned<GVariant> asked(g_dbus_connection_call_sync(
            bus_.get(), kName, "/org/freedesktop/secrets", "org.freedesktop.Secret.Service", method, wanted,
            G_VARIANT_TYPE(answer_type), G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
        if (!asked) return;
        const char* question = nullptr;
        g_variant_get_child(asked.get(), 1, "&o", &question);
        if (question == std::string_view("/")) return;  // there is nothing to ask
        const Owned<SecretPrompt> prompt(static_cast<SecretPrompt*>(
            g_initable_new(SECRET_TYPE_PROMPT, nullptr, nullptr, "g-connection", bus_.get(), "g-name", kName,
                           "g-object-path", question, "g-interface-name", "org.freedesktop.Secret.Prompt",
                           "g-flags", G_DBUS_PROXY_FLAGS_DO_NOT_LOAD_PROPERTIES, nullptr)));
        if (!prompt) return;
        const Owned<GVariant> answer(
            secret_prompt_perform_sync(prompt.get(), nullptr, nullptr, nullptr, nullptr));
    }

    Result<Owned<GList>, ProtectionError> search() const {
        const auto flags = static_cast<SecretSearchFlags>(SECRET_SEARCH_ALL | SECRET_SEARCH_LOAD_SECRETS);
        GError* error = nullptr;
        Owned<GList> items(
            secret_service_search_sync(service_.get(), &kSchema, attributes_.get(), flags, nullptr, &error));
        if (error) return refusal(Owned<GError>(error));
        return items;
    }

    std::atomic<bool>& is_left_locked_;
    Owned<GMainContext> context_;  // gets the events of this connection; nobody reads those of the process
    Owned<GHashTable> attributes_;
    Owned<GError> no_service_;
    Owned<GDBusConnection> bus_;  // the same that the library uses
    Owned<SecretService> service_;
};

}  // namespace

Result<std::optional<std::string>, ProtectionError> Keyring::read(const std::string& name) {
    Entry entry(name, is_left_locked_);
    auto items = entry.find();
    if (!items) return failure(items);
    if (!*items) return std::nullopt;
    const Owned<SecretValue> value(secret_item_get_secret(SECRET_ITEM((*items)->data)));
    if (!value) return refusal();
    gsize size = 0;
    const char* bytes = secret_value_get(value.get(), &size);
    std::string secret(bytes, size);
    if (!is_utf8(secret)) return refusal();
    return secret;
}

Result<void, ProtectionError> Keyring::keep(const std::string& name, const std::string& secret) {
    return Entry(name, is_left_locked_).write(secret);
}

Result<void, ProtectionError> Keyring::remove(const std::string& name) {
    Entry entry(name, is_left_locked_);
    auto items = entry.find();
    if (!items) return failure(items);
    for (const GList* item = items->get(); item; item = item->next) {
        GError* error = nullptr;
        if (!secret_item_delete_sync(SECRET_ITEM(item->data), nullptr, &error)) {
            return refusal(Owned<GError>(error));
        }
    }
    return {};
}

}  // namespace pelisto::platform
