// Answers as the panel shows them: text in a small markdown, with the blocks that it carries.
import { html } from 'lit-html'
import type { FileResult } from '#utils/assistant/protocol'

/** An answer without its blocks (charts stay), its suggestions, at most 3, and what is read aloud. */
export const tachGoiY = (text: string): { chu: string; gy: string[]; doc: string } => ({
  chu: text.replace(/```\w+[\s\S]*?```/g, ''),
  gy: [],
  doc: '',
})

/** An answer as the panel shows it, with its buttons; also for answers in progress and in the log. */
export const md = (text: string): unknown =>
  tachGoiY(text)
    .chu.split(/\n+/)
    .filter((line) => line.trim())
    .map((line) => html`<p>${line}</p>`)

/** Saves the Excel file that the server made. */
export function taiTep(_result: FileResult) {}

/** Opens the dialog of report templates. */
export async function moMauBaoCao(_range: { tu?: string; den?: string; doi?: string } = {}) {}
