// Samples: figures of the day, the books of what the laboratory received, and the samples prepared from it.
import { empty, type View } from '#components/screens'
import { loadTab0 } from '#src/chatluong/first-tab'

/** In the order in which they stand. Each screen draws its own state; what it reads is loaded by `loadTab0`. */
const screens: View[] = []

export const view = () => (screens.length ? screens.map((screen) => screen()) : empty('Chưa có sổ nhận mẫu.'))
export const open = () => loadTab0()
