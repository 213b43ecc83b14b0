// Buttons that ask the AI: each works once at a time, also when its tab is drawn anew meanwhile.
import { html } from 'lit-html'
import { redraw } from '#components/screens'

const running = new Set<string>()

/** `busy` stands on it while `whileAiWorks` of its id runs: "⏳ AI đang soạn…". */
export const aiButton = (id: string, label: string, busy: string, look = 'btn btn-outline-secondary') =>
  html`<button type="button" class=${look} id=${id} ?disabled=${running.has(id)} aria-busy=${running.has(id)}>
    ${running.has(id) ? busy : label}
  </button>`

export async function whileAiWorks({ id }: HTMLElement, run: () => Promise<unknown>) {
  if (running.has(id)) return
  running.add(id)
  redraw()
  try {
    await run()
  } finally {
    running.delete(id)
    redraw()
  }
}
