// After some days no page asks for the mark of a transaction.
import { MARKED_DAYS, SAVED_MARKS } from '#records/saved-marks'
import { daily } from './index'

daily('short-lived records', '03:20', ({ documents }) => {
  // A device may have been without a network, or in a drawer, before it sends what it holds.
  const end = new Date(Date.now() - MARKED_DAYS * 86_400_000)
  const old = documents.list(SAVED_MARKS, { where: [['at', '<', end]] })
  for (let at = 0; at < old.length; at += 500)
    documents.commit(old.slice(at, at + 500).map(({ path }) => ({ delete: path })))
})
