// What the page offers beside its first screen: it comes a moment later, before anything else begins.
import { startMonitoring } from '#legacy/monitoring/start'
import { CSRFProtection } from '#legacy/sign-in/request-token'
import { SessionManager } from '#legacy/sign-in/session-manager'
import { RateLimiter } from '#legacy/utilities/rate-limiter'
import { Storage } from '#legacy/utilities/storage'
import { publish } from '#utils/modules'

export function offerTools() {
  publish({ CSRFProtection, RateLimiter, SessionManager, Storage })
  startMonitoring()
}
