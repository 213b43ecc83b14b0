// How many orders each session has, as the list of sessions shows it.
import { SUPPLY_ORDERS, SUPPLY_SESSIONS } from '#records/supplies'
import { gathered, onWrite } from '#backend/jobs/index'

const recount = gathered(({ documents }, ids) => {
  for (const id of ids) {
    const path = `${SUPPLY_SESSIONS}/${id}`
    if (!documents.get(path)) continue
    const orderCount = documents.count(SUPPLY_ORDERS, { where: [['sessionId', '==', id]] })
    documents.update(path, { orderCount })
  }
})

onWrite(SUPPLY_ORDERS, ({ backend, before, after }) =>
  before?.sessionId === after?.sessionId ? undefined : recount(backend, [before?.sessionId, after?.sessionId]),
)
