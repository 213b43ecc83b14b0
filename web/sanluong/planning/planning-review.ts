// What does not fit in the roadmap, with what it means and what to do about it.
import { html, nothing } from 'lit-html'
import { empty } from '#components/screens'
import { type PlainColumn, table } from '#components/tables/plain-table'
import type { PlanningLink } from '#records/planning'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { loadRegister, gardenRegister } from '#sanluong/outside/outside-state'
import { LOS } from '#sanluong/page'
import { showNumber, sum } from '#utils/numbers'
import { lotOfLink, type PlanningReview, reviewOf } from './core/planning-groups'
import { SanluongQuyHoach } from './planning'
import { dossierButton } from './planning-tables'

interface Warning {
  /** How bad: red, orange, blue; grey is no fault, only a thing to know. */
  muc?: 'do' | 'cam' | 'lam' | 'xam'
  icon: string
  tieuDe: string
  soLieu?: unknown
  nghia: unknown
  nenLam: unknown
  bang?: unknown
}
/**
 * Bootstrap alert classes for the levels of `muc`. A new level needs an entry here, or its box
 * loses its colour.
 */
const looks = { do: 'alert-danger', cam: 'alert-warning', lam: 'alert-info', xam: 'alert-secondary' }

/**
 * A warning without a level is orange. The figure and the folded list appear only when they are
 * given.
 */
const _hopCanhBao = ({ muc = 'cam', icon, tieuDe, soLieu, nghia, nenLam, bang }: Warning) =>
  html`<section class="alert mb-0 ${looks[muc]}">
    <h3 class="h6 d-flex gap-2">
      <span>${icon} ${tieuDe}</span>${soLieu ? html`<span class="ms-auto">${soLieu}</span>` : nothing}
    </h3>
    <p class="mb-1"><b>Nghĩa là gì:</b> ${nghia}</p>
    <p class="mb-1"><b>Nên làm gì:</b> ${nenLam}</p>
    ${
      bang
        ? html`<details>
            <summary>Xem danh sách</summary>
            ${bang}
          </details>`
        : nothing
    }
  </section>`

const two = (value: number) => showNumber(value, 2)
/**
 * Rows react to a press only when `press` is given; lists whose rows are not lots of the catalogue
 * leave it out.
 */
const list = <Row>(columns: PlainColumn<Row>[], rows: readonly Row[], press?: (row: Row) => unknown) =>
  html`<div class="card mt-2">${table({ columns, rows, press, height: '24rem' })}</div>`
const goLo = ({ ma }: { ma: string }) => SanluongQuyHoach.goLo(ma)

const _bangLech = (rows: PlanningReview['apart']) =>
  list(
    [
      { label: 'Mã lô', show: ({ ma }) => dossierButton(ma) },
      { label: 'Tổng các phần (ha)', number: true, show: ({ parts }) => two(parts) },
      { label: 'Sổ kiểm kê (ha)', number: true, show: ({ so }) => two(so) },
      {
        label: 'Lệch (ha)',
        number: true,
        phone: 'first',
        // A surplus gets its plus sign here: parts of 11.5 ha against 10 in the register show
        // +1,50.
        show: ({ lech }) => html`<b class="text-warning-emphasis">${lech > 0 ? '+' : ''}${two(lech)}</b>`,
      },
    ],
    rows,
    goLo,
  )

/**
 * These codes are not in the catalogue, so the rows open nothing; only a suggested lot gets a
 * dossier button. Without a suggestion the remaining columns stay empty.
 */
const missing = (rows: PlanningReview['missing']) =>
  list(
    [
      { label: 'Mã trong lộ trình', show: ({ ma }) => html`<b>${ma}</b>` },
      { label: 'Diện tích (ha)', number: true, phone: 'first', show: ({ dt }) => two(dt) },
      { label: 'Có lẽ là lô', show: ({ goiY }) => (goiY ? dossierButton(goiY.ma) : 'không đủ căn cứ để gợi ý') },
      { label: 'Diện tích lô (ha)', number: true, show: ({ goiY }) => goiY && two(goiY.dt) },
      { label: 'Năm trồng', show: ({ goiY }) => (goiY?.datTrong ? 'đất trống' : goiY?.namTrong) },
      { label: 'Căn cứ', show: ({ goiY }) => goiY && (goiY.khopDT ? 'khớp diện tích' : 'lô duy nhất có mã này') },
    ],
    rows,
  )

/**
 * `show` asks for nothing but the area, so the same column serves rows of lots and rows of
 * projects. `as const` keeps 'first' a literal, as the column type wants.
 */
const area = {
  label: 'Diện tích (ha)',
  number: true,
  phone: 'first',
  show: ({ dt }: { dt: number }) => two(dt),
} as const
const plain = (rows: readonly { ma: string; dt: number }[]) =>
  list([{ label: 'Mã lô', show: ({ ma }) => dossierButton(ma) }, area], rows, goLo)

/** Gardens in the hands of outsiders: read once, when the review is first looked at. */
let asked = false
function households(rows: readonly PlanningLink[]) {
  // reviewCards calls this each time it is drawn. The flag is set before the request starts, so
  // drawing again while it runs does not send a second one.
  if (!gardenRegister.gardens && !asked) {
    asked = true
    loadRegister().catch((error: unknown) => {
      console.warn('[QuyHoach] vườn nhận khoán:', error)
      // After a failure the flag stays up for 30 seconds, which keeps repeated drawing from
      // hammering the server. The timer itself loads nothing; the next drawing after it does.
      setTimeout(() => (asked = false), 30_000)
    })
  }
  // Until the register has arrived the set is empty and no lot is found. Only an explicit `active:
  // false` drops a garden; one without the field counts. lotKeyNow brings the garden's codes to
  // the form that lotOfLink is compared with.
  const lots = new Set(
    (gardenRegister.gardens ?? []).flatMap(({ lo, active }) => (active === false ? [] : lo.map(lotKeyNow))),
  )
  const found = new Map<string, { ma: string; dt: number }>()
  for (const row of rows) {
    // A part that is kept does not concern the household, even when other parts of the same lot
    // go.
    if (!lots.has(lotOfLink(row)) || row.laConLai) continue
    // Parts of one lot are added up under the code of the first row met: 2 ha and 1.5 ha make one
    // entry of 3.5 ha.
    const lot = found.get(lotOfLink(row)) ?? { ma: row.maLo, dt: 0 }
    lot.dt += Number(row.dienTich) || 0
    found.set(lotOfLink(row), lot)
  }
  return [...found.values()]
}

export function reviewCards(rows: readonly PlanningLink[]) {
  const catalog = new Map(LOS.map((lot) => [lotKeyOf(lot.idvc_danhmuc_lo || lot.id), lot]))
  // With an empty catalogue no code could be matched, so the review waits instead of reporting on
  // lots it cannot look up.
  if (!catalog.size) return empty('Danh mục lô chưa tải xong, chưa rà soát được.', nothing, '⏳')
  // reviewOf gets the filtered rows and, apart from them, the whole roadmap.
  const found = reviewOf(rows, SanluongQuyHoach.getLinks(), catalog)
  const hectares = (some: readonly { dt: number }[]) => `${two(sum(some.map(({ dt }) => dt)))} ha`
  const boxes: Warning[] = []
  // Red as soon as one code has no suggestion, orange when all have one: 5 codes with 4
  // suggestions are red.
  if (found.missing.length) {
    const suggested = found.missing.filter(({ goiY }) => goiY).length
    boxes.push({
      muc: suggested === found.missing.length ? 'cam' : 'do',
      icon: '❓',
      tieuDe: 'Mã lô không có trong danh mục',
      soLieu: `${found.missing.length} lô · ${hectares(found.missing)}`,
      nghia: `Lộ trình ghi những mã mà danh mục lô không có; thường là thiếu năm trồng ở cuối mã. Tìm được lô tương ứng cho ${suggested} mã.`,
      nenLam: 'Sửa mã trong file lộ trình theo cột gợi ý rồi nhập lại; mã không có gợi ý thì hỏi phòng Kỹ thuật.',
      bang: missing(found.missing),
    })
  }
  // No level is given, so the box takes the orange default.
  if (found.apart.length)
    boxes.push({
      icon: '📏',
      tieuDe: 'Tổng các phần khác diện tích kiểm kê',
      soLieu: `${found.apart.length} lô`,
      nghia: 'Cộng các phần bị thu hồi và phần giữ lại của lô ra một số khác diện tích trong danh mục lô.',
      nenLam: 'Đối chiếu từ lô lệch nhiều nhất: lộ trình thiếu một phần, hoặc danh mục chưa cập nhật diện tích.',
      bang: _bangLech(found.apart),
    })
  // The rows are projects, so the list gets no press to open a lot.
  if (found.undated.length)
    boxes.push({
      muc: 'lam',
      icon: '📅',
      tieuDe: 'Dự án chưa có năm bàn giao',
      soLieu: `${found.undated.length} dự án · ${hectares(found.undated)}`,
      nghia: 'Phần đất này sẽ thu hồi nhưng chưa biết khi nào, nên không vào biểu đồ của năm nào.',
      nenLam: 'Bổ sung năm bàn giao trong file lộ trình khi có quyết định.',
      bang: list([{ label: 'Dự án', long: true, show: ({ duAn }) => duAn }, area], found.undated),
    })
  if (found.bare.length)
    boxes.push({
      muc: 'xam',
      icon: '🟫',
      tieuDe: 'Đất trống trong lộ trình',
      soLieu: `${found.bare.length} lô · ${hectares(found.bare)}`,
      nghia: 'Những lô này chưa trồng cây, nên thu hồi không làm mất sản lượng.',
      nenLam: 'Không cần làm gì; nhớ trừ ra khi đọc số diện tích cao su bị mất.',
      bang: plain(found.bare),
    })
  // Follows the filter, since it looks only at the rows that were passed in. It may find nothing
  // at first and fill up once the register is loaded and the view drawn again.
  const given = households(rows)
  if (given.length)
    boxes.push({
      muc: 'xam',
      icon: '🏠',
      tieuDe: 'Lô đang giao hộ nhận khoán',
      soLieu: `${given.length} lô · ${hectares(given)}`,
      nghia: 'Vườn do người ngoài công ty cạo; khi thu hồi phải thanh lý hợp đồng nhận khoán.',
      nenLam: 'Báo cho hộ nhận khoán trước năm bàn giao.',
      bang: plain(given),
    })
  // Reached only with a loaded catalogue, so the tick means that the checks did run on the
  // filtered rows.
  if (!boxes.length) return empty('Không thấy điều gì bất thường trong bộ lọc đang chọn.', nothing, '✅')
  return html`<div class="d-grid gap-2">${boxes.map(_hopCanhBao)}</div>`
}
