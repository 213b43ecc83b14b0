// The older single-page shell. Its names are published here and nowhere else: `Storage` hides the browser's own.
import { render } from 'lit-html'
import { Attendance } from '#legacy/attendance/attendance'
import { API } from '#legacy/data/api'
import { ErrorHandler } from '#legacy/data/error-handler'
import { UI } from '#legacy/kit/ui'
import { Personnel } from '#legacy/personnel/personnel'
import { App } from '#legacy/shell/app'
import { page } from '#legacy/shell/page'
import { Auth } from '#legacy/sign-in/auth'
import { CSRFProtection } from '#legacy/sign-in/request-token'
import { SessionManager } from '#legacy/sign-in/session-manager'
import { Helpers } from '#legacy/utilities/helpers'
import { RateLimiter } from '#legacy/utilities/rate-limiter'
import { Storage } from '#legacy/utilities/storage'
import { Validation } from '#legacy/utilities/validation'
import { publish } from '#utils/modules'

const names = { API, App, Attendance, Auth, CSRFProtection, ErrorHandler, Helpers, Personnel, RateLimiter }
publish({ ...names, SessionManager, Storage, UI, Validation, logout: App.logout })
ErrorHandler.setupGlobalHandlers()
render(page(), document.getElementById('page')!)
void App.init()
