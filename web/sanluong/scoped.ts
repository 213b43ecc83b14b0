import { html } from 'lit-html'
import { redraw } from '#components/screens'
import { loadDoiManagers, loadToManagers } from '#sanluong/catalogs'
import { hasScope } from '#sanluong/rights'

/**
 * Opens a tab that shows each person his own teams and points: reads its rows while it reads anew who is in charge of
 * what. Whoever was in charge of nothing gets the rows after that.
 */
export async function openScoped(load: () => Promise<unknown>) {
  // Where the people in charge cannot be read, what was known of them serves.
  const managers = Promise.all([loadDoiManagers(), loadToManagers()]).then(redraw, (error: unknown) =>
    console.warn('[managers]', error),
  )
  const known = hasScope()
  await Promise.all([managers, known && load()])
  if (!known && hasScope()) await load()
}

/** Over rows that are read again. */
export const updatingNotice = html`<p class="m-0 text-secondary" role="status">Đang cập nhật…</p>`
