// What the signing service needs: its credentials do not stay where pages read them, and it asks nobody under a colleague's
// papers.
import { addressesOf } from '#backend/functions/signing'
import { takeOverCredentials } from '#backend/outside/signing'
import { SHARED_ADDRESSES, type SharedAddresses } from '#backend/outside/signing-contract'
import { canAct, PERSONNEL } from '#records/personnel'
import { SIGNING_SETTINGS } from '#records/signing'
import { onChange, onWrite } from './index'

onWrite('appConfig', ({ backend, path }) => {
  if (path === SIGNING_SETTINGS) takeOverCredentials(backend)
})

/** Where two do share one, as couples do, the personnel office says so: it enters it for them. */
onChange(PERSONNEL, ['phone', 'email', 'personalEmail'], ({ backend: { documents }, id, before, after, by }) => {
  const path = `${SHARED_ADDRESSES}/${id}`
  const [was, is] = [addressesOf(before), addressesOf(after)]
  const known = documents.get<SharedAddresses>(path)?.all ?? []
  const added = by === id ? is.filter((one) => !was.includes(one)) : []
  const others = added.length
    ? documents.list(PERSONNEL).flatMap((one) => (one.id !== id && canAct(one.data) ? addressesOf(one.data) : []))
    : []
  const all = is.filter((one) => known.includes(one) || (added.includes(one) && others.includes(one)))
  if (all.length || known.length) documents.set(path, { all } satisfies SharedAddresses)
})
