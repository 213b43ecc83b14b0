// Credentials of the signing service do not stay where pages read them.
import { takeOverCredentials } from '#backend/outside/signing'
import { SIGNING_SETTINGS } from '#records/signing'
import { onWrite } from './index'

onWrite('appConfig', ({ backend, path }) => {
  if (path === SIGNING_SETTINGS) takeOverCredentials(backend)
})
