// Answers of the server that the garden page keeps for some minutes. Never a failure; all are forgotten when the yield
// has been computed anew.
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'

const kept = new Map<string, { at: number; answer: Promise<unknown> }>()

/** The answer under this key if it is younger than `lifetime` (ms), else a new one; calls at the same time share it. */
export function recentAnswer<Answer>(key: string, lifetime: number, ask: () => Promise<Answer>): Promise<Answer> {
  const known = kept.get(key)
  if (known && Date.now() - known.at < lifetime) return known.answer as Promise<Answer>
  const answer = ask()
  kept.set(key, { at: Date.now(), answer })
  answer.catch(() => {
    if (kept.get(key)?.answer === answer) kept.delete(key)
  })
  return answer
}
const _slMemoClear = () => kept.clear()
onChanged('yield', _slMemoClear)

/** How long computed figures may be shown again, in ms. */
export const FIVE_MINUTES = 300_000

publish({ _slMemo: recentAnswer, _slMemoClear })
