// The kinds of alerts, what they look like, and what to do about them.
import { html, nothing } from 'lit-html'
import type { AlertKind, ParamKey } from '#records/environment'

/**
 * `order` ranks the kinds when cards are sorted, here and in the summary: the lower number comes
 * first, so exceed (0) stands above offline (3). `edge` is the colour of the card's left border.
 * The Record type demands an entry for each AlertKind, so a new kind doesn't compile until it has
 * its look and rank.
 */
export const KINDS: Record<AlertKind, { icon: string; label: string; edge: string; order: number }> = {
  exceed: { icon: '🔴', label: 'Vượt quy chuẩn', edge: 'var(--k-bad)', order: 0 },
  prealarm: { icon: '🟡', label: 'Cảnh báo sớm', edge: 'var(--k-warn)', order: 1 },
  sensor: { icon: '🛠️', label: 'Lỗi thiết bị đo', edge: 'var(--k-info)', order: 2 },
  offline: { icon: '📡', label: 'Mất tín hiệu', edge: 'var(--k-quiet)', order: 3 },
}

/**
 * Parameters and kinds share this one object as keys. 'exceed' is left out of the key type because
 * what helps then depends on the parameter. The type is Partial, so a lookup may come back
 * undefined and callers must cope with that.
 */
const FIXES: Partial<Record<ParamKey | Exclude<AlertKind, 'exceed'>, string>> = {
  COD: 'Kiểm tra bể sinh học (DO, bùn hoạt tính), giảm lưu lượng nạp, tăng sục khí; nếu còn vượt, đóng van xả và hồi lưu về hồ điều hòa.',
  pH: 'Kiểm tra bơm định lượng axit và xút ở bể trung hòa, hiệu chuẩn lại đầu đo pH; chưa về 6 – 9 thì ngừng xả.',
  TSS: 'Kiểm tra bể lắng và lượng chất keo tụ, xả bùn đáy, giảm tải thủy lực cho bể lắng.',
  NH4: 'Tăng sục khí và thời gian lưu ở bể nitrat hóa, kiểm tra độ kiềm; rà soát nguồn serum và amoniac từ xưởng.',
  Color: 'Kiểm tra lượng chất keo tụ và khử màu, rửa cột lọc; rà soát nước rửa mương và hồ đánh đông.',
  Temp: 'Kiểm tra nước làm mát và nước lò sấy xả về trạm, tăng thời gian lưu ở hồ điều hòa trước khi xả.',
  prealarm: 'Theo dõi sát 1 – 2 giờ tới, lấy mẫu đối chứng và kiểm tra các công đoạn xử lý trước khi chạm ngưỡng.',
  sensor: 'Vệ sinh và hiệu chuẩn đầu đo, kiểm tra dây tín hiệu và nguồn; lấy mẫu đo tay trong lúc chờ khắc phục.',
  offline:
    'Kiểm tra nguồn điện, bộ truyền dữ liệu và đường mạng của trạm; báo đơn vị bảo trì nếu chưa có lại tín hiệu.',
}

/** What helps against this kind of alert; nothing where nobody has written it down. */
export function remedy(kind: AlertKind, p: ParamKey | undefined) {
  // Undefined both when the alert names no usable parameter and when that parameter has no text.
  const own = p && FIXES[p]
  // A prealarm for COD gives the general advice followed by the COD text after "Nếu tiếp tục
  // tăng:"; without a parameter only the general advice remains. For exceed only the parameter's
  // own text counts. Sensor and offline take the text of their kind first, even when the parameter
  // has one.
  const [heading, text] =
    kind === 'prealarm'
      ? ['Khuyến nghị', `${FIXES.prealarm}${own ? ` Nếu tiếp tục tăng: ${own}` : ''}`]
      : ['Biện pháp khắc phục', kind === 'exceed' ? own : (FIXES[kind] ?? own)]
  // An exceed alert without a known parameter ends here with no text, and the heading is dropped
  // along with it.
  return text ? html`<p class="mb-2"><b>${heading}:</b> ${text}</p>` : nothing
}

/** A card that opens at a press on its heading; `action` stands beside it. */
export const foldedCard = (card: {
  kind: AlertKind
  heading: unknown
  below: unknown
  isOpen: boolean
  toggle: () => void
  detail: () => unknown
  action?: unknown
  dim?: boolean
}) =>
  html`<div class="card" style="border-left:4px solid ${KINDS[card.kind].edge}${card.dim ? ';opacity:.75' : ''}">
    <div class="d-flex align-items-center gap-2 pe-2">
      <button
        type="button"
        class="btn text-start d-flex flex-fill align-items-center gap-2 fw-normal"
        aria-expanded=${card.isOpen}
        @click=${card.toggle}
      >
        <span aria-hidden="true">${KINDS[card.kind].icon}</span>
        <span class="flex-fill" style="white-space:normal"
          >${card.heading}<small class="d-block text-secondary">${card.below}</small></span
        >
        <span aria-hidden="true" style=${card.isOpen ? 'transform:rotate(90deg)' : ''}>▸</span>
      </button>
      ${card.action}
    </div>
    ${card.isOpen ? html`<div class="card-body border-top">${card.detail()}</div>` : nothing}
  </div>`
