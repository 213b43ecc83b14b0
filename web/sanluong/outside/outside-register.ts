// The table of outside gardens, and the module by which the page calls everything about them.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { reasonOf } from '#utils/reason'
import { empty, failure, redraw, show, skeleton } from '#components/screens'
import { formerHolders, isInUse, type RegisteredGarden } from '#sanluong/outside/core/outside-codes'
import { LOS } from '#sanluong/page'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { pointName, teamName } from '#sanluong/core/names'
import {
  pickPastedLots,
  changeGardenTeam,
  tickLot,
  drawLotChoice,
  doiTrangThai,
  saveOutsideGarden,
  moSua,
} from './outside-form'
import { reportFrame, xemBaoCao, xuatExcel } from './outside-report'
import { mayAddGarden, mayEditGardensOf, loadRegister, gardenRegister } from './outside-state'

/**
 * Reason of the last failed load. It is shown only while no register is held, because registerView
 * goes on to the table as soon as gardens is set. No reason and no gardens together mean that the
 * reading is still under way.
 */
let problem = ''

/**
 * The first condition that holds decides, so a garden out of use shows just that, even if it also
 * lacks lots or a reception point. Only an explicit false counts as out of use here; a garden
 * without the field goes on to the other checks.
 */
function status({ active, lo, idbophan }: RegisteredGarden, known: ReadonlySet<string>) {
  if (active === false) return html`<span class="text-secondary">Ngừng dùng</span>`
  if (!lo?.length) return html`<span class="text-danger">⚠ Chưa có lô — Zid Oze chưa nhập được</span>`
  if (!idbophan) return html`<span class="text-danger">⚠ Chưa chọn điểm tiếp nhận</span>`
  // Counts the garden's lots that the catalogue does not hold. With lots J1 and J9 and only J1
  // known, the cell warns of 1 lot; at 0 the garden shows as in use.
  const gone = lo.filter((lot) => !known.has(lot)).length
  return gone
    ? html`<span style="color:var(--k-warn)">⚠ ${gone} lô không còn trong danh mục lô</span>`
    : html`<span class="text-success">✓ Đang dùng</span>`
}

/**
 * The edit button is decided for each garden by its own team, so one table can hold rows with the
 * button and rows without it.
 */
const row = (garden: RegisteredGarden, known: ReadonlySet<string>) =>
  html`<tr style=${isInUse(garden) ? nothing : 'opacity:.6'}>
    <td>
      <strong>${garden.ma}</strong>${
        garden.maWexKhac?.length
          ? html`<br /><small class="text-secondary">WEX: ${garden.maWexKhac.join(', ')}</small>`
          : nothing
      }
    </td>
    <td>${garden.ten}</td>
    <td>${teamName(garden.idphongban)}</td>
    <td>${pointName(garden.idbophan)}</td>
    <td class="k-num" data-label="Số lô">${garden.lo?.length ?? 0}</td>
    <td class="k-num k-lead" data-label="ha">${showNumber(garden.dienTich, 2)}</td>
    <td data-label="Chứng chỉ">${garden.chungChi}</td>
    <td data-label="Người nhận khoán">
      ${garden.nguoiNhanKhoan}${garden.dienThoai ? html`<br /><small class="text-secondary">${garden.dienThoai}</small>` : nothing}
      ${formerHolders(garden).map((former) => html`<br /><small class="text-secondary">${former}</small>`)}
    </td>
    <td>${status(garden, known)}</td>
    <td class="text-end">
      ${
        mayEditGardensOf(garden.idphongban)
          ? html`<button type="button" class="btn btn-link" @click=${() => moSua(garden.ma)}>✎ Sửa</button>`
          : nothing
      }
    </td>
  </tr>`

const noGardens = () =>
  empty(
    'Chưa khai vườn ngoài nào. ',
    `${
      mayAddGarden()
        ? 'Bấm ➕ Thêm vườn ngoài: nhập mã (trùng đuôi WEX), đội, điểm tiếp nhận nhận mủ và các lô của vườn.'
        : 'Quản lý danh mục sản xuất khai ở đây.'
    } Chưa khai thì Zid Oze chưa nhập được mủ vườn ngoài và tài xế chưa ký nhận được phần mủ này.`,
    '🌱',
  )

/**
 * Rows are keyed by garden code, so lit-html keeps a row with its garden when a reload changes the
 * order. This needs codes that are unique in the list.
 */
function table(gardens: readonly RegisteredGarden[]) {
  // Built once per drawing and shared by the rows, so that each lot check is a set lookup. It is
  // not kept between drawings, because LOS can be refilled in the meantime.
  const known = new Set(LOS.map(({ idvc_danhmuc_lo }) => idvc_danhmuc_lo))
  return html`<div class="card">
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack k-led">
        <thead>
          <tr>
            <th>Mã</th>
            <th>Tên vườn</th>
            <th>Đội</th>
            <th>Điểm tiếp nhận</th>
            <th class="k-num">Số lô</th>
            <th class="k-num">Diện tích (ha)</th>
            <th>Chứng chỉ</th>
            <th>Người nhận khoán</th>
            <th>Tình trạng</th>
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${repeat(
            gardens,
            ({ ma }) => ma,
            (garden) => row(garden, known),
          )}
        </tbody>
      </table>
    </div>
  </div>`
}

function registerView() {
  // Undefined and an empty list are different cases: undefined gives the failure or the skeleton,
  // an empty list gives the hint on how to declare a garden.
  const { gardens } = gardenRegister
  if (!gardens)
    return problem
      ? failure(`Không tải được danh mục vườn ngoài: ${problem}`, '', () => void load())
      : html`<div class="card">${skeleton('Đang tải danh mục vườn ngoài…')}</div>`
  return html`<div class="k-bar align-items-center mb-2">
      ${mayAddGarden() ? button('➕ Thêm vườn ngoài', () => moSua(null), { look: 'btn btn-primary' }) : nothing}
      <span class="flex-fill" style="flex-basis:16rem"
        >Vườn thanh lý / vành đai giao người ngoài cạo. Mã phải trùng đuôi số xe WEX (vd 1-9A-2-TLL) để đối chiếu giao
        nhận.</span
      >
    </div>
    ${gardens.length ? table(gardens) : noGardens()}`
}

async function load() {
  // Cleared and drawn before reading, so that a retry replaces the failure by the skeleton at
  // once.
  problem = ''
  redraw()
  try {
    // loadRegister stores the gardens and redraws by itself, so only the failing path has to
    // redraw here. If it throws, it has not yet assigned anything, and a register held before
    // stays.
    await loadRegister()
  } catch (error) {
    problem = reasonOf(error)
    redraw()
  }
}

/** Draws the register into this element, and the month's report right below it. */
async function render(id = 'vnBang') {
  const box = document.getElementById(id)
  if (!box) return
  let below = document.getElementById('vnBaoCao')
  // An existing report section is reused, and moved if it does not stand right after the box;
  // after() moves an element that is already in the document. So repeated calls leave one section
  // with this id.
  if (below?.previousElementSibling !== box) {
    below ??= Object.assign(document.createElement('section'), { id: 'vnBaoCao' })
    below.style.minWidth = '0' // beside wide tables a grid would grow past a phone's screen
    box.after(below)
  }
  // Both views are put up before the register is awaited, so the skeleton and the report's
  // controls are there during the reading.
  show(id, registerView)
  show('vnBaoCao', reportFrame)
  // A register already held is not read again; nap does that. load catches its own errors, so a
  // failed reading does not reject this promise.
  if (!gardenRegister.gardens) await load()
}

/**
 * nap is loadRegister itself and not load: a failure there rejects to the caller instead of
 * appearing in place of the table.
 */
export const SanluongVuonNgoai = {
  /** A name that others call; nothing is left to set up. */
  init: () => {},
  render,
  nap: loadRegister,
  moSua,
  luu: saveOutsideGarden,
  doiTrangThai,
  _tick: tickLot,
  _doiDoi: changeGardenTeam,
  _veLo: drawLotChoice,
  _dan: pickPastedLots,
  xemBaoCao,
  xuatExcel,
}

publish({ SanluongVuonNgoai })
