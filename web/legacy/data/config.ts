// `Config`: the environment of the page and the addresses of its back end, for pages and modules that ask by name.
import { backendApp } from '#utils/server/backend'
import { functionsAddress } from '#utils/server/functions'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'

const ENV = { DEVELOPMENT: 'development', STAGING: 'staging', PRODUCTION: 'production' } as const
type Environment = (typeof ENV)[keyof typeof ENV]

function detectEnvironment(host = globalThis.location?.hostname ?? ''): Environment {
  if (['localhost', '127.0.0.1', ''].includes(host)) return ENV.DEVELOPMENT
  if (/staging|test/.test(host)) return ENV.STAGING
  const ours = [settings.domain, ...settings.hostingDomains].some((domain) => host.endsWith(`.${domain}`))
  return ours ? ENV.PRODUCTION : ENV.DEVELOPMENT
}

/** `14/02/2026`, with the time `14:05 14/02/2026`, by Vietnam's clock; '' for what is no date. */
function formatDate(date: Date | string | number, includeTime = false): string {
  const instant = new Date(date)
  if (Number.isNaN(instant.getTime())) return ''
  const time = includeTime ? ({ hour: '2-digit', minute: '2-digit' } as const) : {}
  return new Intl.DateTimeFormat(Config.APP.locale, {
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    ...time,
    timeZone: 'Asia/Ho_Chi_Minh',
  }).format(instant)
}

export const Config = {
  ENV,
  APP: { locale: settings.locale as string },
  /** Read when asked: the address of an embedded back end is known only once it is connected. */
  API: {
    get functionsBaseUrl() {
      return functionsAddress()
    },
    region: settings.callableRegion as string,
  },
  FIREBASE: { ...backendApp.options },
  detectEnvironment,
  isProduction: () => detectEnvironment() === ENV.PRODUCTION,
  /** No later script changes the addresses that calls and tokens go to. */
  freeze() {
    for (const part of [Config.ENV, Config.APP, Config.API, Config.FIREBASE, Config]) Object.freeze(part)
  },
  formatDate,
}

if (Config.isProduction()) Config.freeze()

publish({ Config })
