/*
 * Words an engine error as a Turkish sentence for the person who asked for something. A failure of
 * the cloud is worded by its kind, the fleet's timeout has a sentence of its own, and other errors
 * fall back to their own text.
 */
#include "daemon/failure_words.h"

#include "daemon/sign_in.h"
#include "fleet/fleet_handle.h"

#include <utility>
#include <variant>

namespace pelisto::daemon {

using cloud::CloudFailure;

namespace {

std::string words_of(const CloudFailure& failure) {
    switch (failure.kind) {
        case CloudFailure::Unauthorized:
        // Shares its sentence with the case above, as the way out is the same: signing in again.
        case CloudFailure::InvalidRefreshToken: return "Oturum artık geçerli değil. Yeniden oturum açın.";
        case CloudFailure::RecentSignInRequired: return "Bunun için oturumu kapatıp yeniden açın.";
        case CloudFailure::NetworkUnavailable:
            return "Buluta şu anda ulaşılamıyor. Ağ bağlantınızı denetleyip yeniden deneyin.";
        case CloudFailure::RuleDenied: return "Bulut bu işleme izin vermedi.";
        case CloudFailure::NotFound: return "Bu kayıt artık yok.";
        case CloudFailure::Conflict: return "Kayıt bu sırada değişti. Yeniden deneyin.";
        case CloudFailure::InvalidData: return "Buluttan anlaşılmayan bir yanıt geldi.";
        case CloudFailure::InvalidInput: return "Bulut bu değeri kabul etmiyor.";
        case CloudFailure::StaleReading: return "Daha yeni bir pil ölçümü zaten kayıtlı.";
        // Taken from the sign-in code, so that both places use the same words.
        case CloudFailure::CredentialStorage: return SignIn::kKeyringClosed;
        case CloudFailure::BrowserUnavailable: return "Tarayıcı açılamadı.";
        case CloudFailure::SignInCancelled: return "Oturum açma işlemi iptal edildi.";
        case CloudFailure::Unexpected: return "Bulutta beklenmeyen bir sorun oluştu.";
    }
    // Getting here is undefined behaviour, so a new kind of failure needs its own case above.
    std::unreachable();
}

}  // namespace

std::string words_for(const engine::EngineError& error) {
    // Null when the cause is something other than a cloud failure; the checks below then decide.
    if (const auto* failure = std::get_if<CloudFailure>(&error.cause)) return words_of(*failure);
    if (error == fleet::kTimedOut) return "İşlem zamanında tamamlanamadı. Yeniden deneyin.";
    return error.text();
}

}  // namespace pelisto::daemon
