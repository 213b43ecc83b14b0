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
import { Helpers } from '#legacy/utilities/helpers'
import { Validation } from '#legacy/utilities/validation'
import { publish } from '#utils/modules'

publish({ API, App, Attendance, Auth, ErrorHandler, Helpers, Personnel, UI, Validation, logout: App.logout })
ErrorHandler.setupGlobalHandlers()
const box = document.getElementById('page')!
box.replaceChildren() // what stood there while the page opened
render(page(), box)
import('#legacy/shell/tools')
  .then(({ offerTools }) => offerTools())
  .catch((error: unknown) => ErrorHandler.logError(error, 'tools'))
  .finally(App.init)
  .catch(console.error)
