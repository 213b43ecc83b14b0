// News: a module says what it changed, and does not need to know who shows it or keeps a copy.

/**
 * What each topic hands on. Whoever tells a topic first adds its line, with what it means:
 * `declare module '#utils/news' { interface News { tanks: void } }`.
 */
export interface News {}

type Listener<Topic extends keyof News> = (detail: News[Topic]) => unknown
const listeners = new Map<keyof News, Set<Listener<never>>>()

/** Hears `topic` until the answered function is called. The same function is heard once. */
export function onChanged<Topic extends keyof News>(topic: Topic, listener: Listener<Topic>) {
  const those = listeners.get(topic) ?? new Set()
  listeners.set(topic, those.add(listener))
  return () => void those.delete(listener)
}

/**
 * Tells `topic`, after the write. Listeners run at once, in the order in which they came, so that copies are forgotten
 * before the next line reads; one that fails keeps the news from nobody, nor the write from being a success.
 */
export function changed<Topic extends keyof News>(
  topic: Topic,
  ...detail: News[Topic] extends void ? [] : [News[Topic]]
) {
  const told = (problem: unknown) => console.error(`${String(topic)}:`, problem)
  for (const listener of listeners.get(topic) ?? []) {
    try {
      const answer: unknown = listener(...(detail as [never]))
      if (answer instanceof Promise) answer.catch(told)
    } catch (problem) {
      told(problem)
    }
  }
}
