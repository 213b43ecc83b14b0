// What is wrong with the server, for the portal of administrators: also while nothing can be written.
import { stateOf, troublesOf } from '#backend/copies/state'
import { adminsOnly, plain } from './registry'

plain('serverTroubles', adminsOnly, async ({ backend }) => {
  const state = await stateOf(backend)
  return { troubles: state ? troublesOf(state) : [] }
})
