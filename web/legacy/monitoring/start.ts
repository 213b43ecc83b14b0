// Watches the older page from its start, and offers its tools under their page-wide names.
import { onAuthStateChanged } from 'firebase/auth'
import { CacheManager } from '#legacy/loading/cache-manager'
import { LazyLoad } from '#legacy/loading/lazy-load'
import { Skeleton } from '#legacy/loading/skeleton'
import { auth } from '#utils/server/backend'
import { modules, publish } from '#utils/modules'
import { Analytics } from './analytics'
import { AuditLogger } from './audit-logger'
import { ErrorTracker } from './error-tracker'
import { HealthCheck } from './health-check'
import { PerformanceMonitor } from './performance'

const SYNC_EVERY = 60_000

/** Once per page, before anything that may fail. */
export function startMonitoring() {
  publish({
    ErrorTracker,
    AuditLogger,
    Analytics,
    PerformanceMonitor,
    HealthCheck,
    CacheManager,
    LazyLoad,
    Skeleton,
  })
  ErrorTracker.setupGlobalHandlers()
  ErrorTracker.setupAutoBreadcrumbs()
  AuditLogger.loadLogs()
  Analytics.init()
  PerformanceMonitor.init()
  HealthCheck.registerFirebaseEndpoints()
  HealthCheck.loadStatus()
  CacheManager.clearExpired()

  onAuthStateChanged(auth, (user) => {
    const uid = user?.uid ?? null
    const sessionId = modules.SessionManager?.getSecurityInfo()?.sessionId ?? null
    ErrorTracker.setUser(uid, sessionId)
    AuditLogger.setUser(uid, sessionId)
    Analytics.setUser(uid)
    if (uid) HealthCheck.start()
    else {
      HealthCheck.stop() // strangers may read nothing: every check would fail
      CacheManager.invalidateByPattern('') // what one person may read is not the next one's
    }
  })
  setInterval(() => {
    if (auth.currentUser && navigator.onLine) void AuditLogger.sync()
  }, SYNC_EVERY)
  addEventListener('online', () => void CacheManager.processOfflineQueue())
}
