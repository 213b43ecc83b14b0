// Questions by voice, the wake words, and answers read aloud.
import { nothing } from 'lit-html'

/** The browser recognises speech; the wake words are offered here. */
export const hasRecognition = false
export const GOI_DUOC = false

/** The mic beside the input box; the switch of the wake words on the empty chat. */
export const micButton = (): unknown => nothing
export const wakeSwitch = (): unknown => nothing
/** The button "🔊 Đọc tóm tắt" under an answer. */
export const readButton = (_answer: string): unknown => nothing
/** Ends what is being read. */
export function dungDoc() {}
/** Listens for the wake words, if they are switched on, after so many ms; ends it. */
export function henGoi(_ms: number) {}
export function dungGoi() {}
/** Fetches the recorded clips ahead. */
export function taiSanGiong() {}
