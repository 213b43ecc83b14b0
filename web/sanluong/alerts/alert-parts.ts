// Pieces that the alert list and the detail share.
import { html, nothing } from 'lit-html'
import { lbOpen } from '#components/pictures/lightbox'
import { isAssignee, ALERT_STEPS } from '#sanluong/alerts/core/alert-rules'
import { me } from '#utils/me'
import { type Alert, SanluongAlerts } from './alerts'
import { publish } from '#utils/modules'

/**
 * The one colour serves for both text and border, on a white ground.
 */
const tag = (colour: string, text: unknown) =>
  html`<span class="badge" style="color:${colour};border:1px solid ${colour};background:#fff">${text}</span>`

export function alertStatusBadge(alert: Alert) {
  const { n, i, c } = SanluongAlerts.statusOf(alert.status)
  return html`${tag(c, `${i} ${n}`)} ${SanluongAlerts.isOverdue(alert) ? tag('#dc2626', '⏰ Quá hạn') : nothing}`
}

/**
 * Circles up to and including the current step are green, the later ones grey. At step 2 the
 * circles 0, 1 and 2 are green, 3 and 4 grey, and the label says "Bước 3/5". The line before a
 * circle takes that circle's colour; the first has none. The 5 in the label is fixed while the
 * circles follow ALERT_STEPS, so a change to the steps has to touch both.
 */
export function alertProgress({ status }: Alert) {
  const { step } = SanluongAlerts.statusOf(status)
  const colour = (at: number) => (at <= step ? '#16a34a' : '#e2e8f0')
  return html`<span
    class="d-inline-flex align-items-center small"
    role="img"
    aria-label="Bước ${step + 1}/5: ${ALERT_STEPS[step]}"
  >
    ${ALERT_STEPS.map(
      (_, at) =>
        html`${at ? html`<span style="width:1rem;height:2px;background:${colour(at)}"></span>` : nothing}<span
            class="rounded-circle"
            style="width:.6rem;height:.6rem;background:${colour(at)}"
          ></span>`,
    )}
    <span class="ms-2 text-secondary">${ALERT_STEPS[step]}</span>
  </span>`
}

export const isAssignedToMe = (alert: Alert) => isAssignee(alert, me.id)

/**
 * The click is stopped here because a card in the alert tab opens the detail on any click that
 * reaches it: without this, the picture and the dialog would open together. Without an address
 * nothing is drawn.
 */
export const thumbnail = (url: string | undefined) =>
  url
    ? html`<button
        type="button"
        class="btn p-0 al-thumb"
        aria-label="Xem ảnh"
        @click=${(event: Event) => {
          event.stopPropagation()
          lbOpen(url)
        }}
      >
        <img
          src=${url}
          alt=""
          loading="lazy"
          class="rounded border"
          style="width:4.5rem;height:4.5rem;object-fit:cover"
        />
      </button>`
    : nothing

/** The photo chosen in a file field. */
export const chosenPhoto = (id: string) => (document.getElementById(id) as HTMLInputElement | null)?.files?.[0] ?? null

publish({ _alAssignedToMe: isAssignedToMe, _alProgress: alertProgress, _alStatusBadge: alertStatusBadge })
