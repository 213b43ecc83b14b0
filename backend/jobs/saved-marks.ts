// Marks of transactions are of use for minutes: no page asks for an answer of yesterday.
import { SAVED_MARKS } from '#records/saved-marks'
import { daily } from './index'

daily('saved marks', '03:20', ({ documents }) => {
  const old = documents.list(SAVED_MARKS, { where: [['at', '<', new Date(Date.now() - 86_400_000)]] })
  for (let at = 0; at < old.length; at += 500)
    documents.commit(old.slice(at, at + 500).map(({ path }) => ({ delete: path })))
})
