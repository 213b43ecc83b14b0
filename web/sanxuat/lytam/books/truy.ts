// The origin of a lot: from its storage tank back to the teams that brought the latex.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { reasonOf } from '#utils/reason'
import { failure, redraw } from '#components/screens'
import type { StorageLot } from '#records/latex-workbook'
import { feedMass } from '#sanxuat/lytam/core/balance'
import { transferMass, truckMass } from '#sanxuat/lytam/core/masses'
import { showRounded, fmtKg } from '#sanxuat/lytam/core/numbers'
import { ngaySinhNhat, tonLo } from '#sanxuat/lytam/core/stock'
import { gioTuPhut } from '#sanxuat/lytam/core/times'
import { pointLabel } from '#utils/map/reception-points'
import { printButton, bookHeading, refuse } from '#sanxuat/lytam/cells'
import { readOrigin } from '#sanxuat/lytam/mirror'
import { mixedInto } from '#sanxuat/lytam/mixed'
import type { Origin, OriginDay } from '#sanxuat/lytam/origin'
import { notKnown } from '#sanxuat/lytam/parts'
import { printTable } from '#sanxuat/lytam/print/columns'
import { printForm } from '#sanxuat/lytam/print/paper'
import { tenLoai, TT_LO } from '#sanxuat/lytam/specification'
import { addToWorkbook, chonBuoc, loById, TabLyTam } from '#sanxuat/lytam/workbook'
import { today, showDay } from '#utils/dates'

/**
 * One reading of a lot's origin and how it went. `dang` is true while the reading runs, `problem`
 * holds the words of its failure, and `data` may still be the result of an earlier reading.
 */
interface Chosen {
  id: string
  /** Of this state of the lot; its fills decide which days are read. */
  of?: string
  data?: Origin
  dang?: boolean
  problem?: string
}
/**
 * Shared by the whole book. Choosing a lot or starting a reading puts a new object here instead of
 * changing the old one, so that loadTrace can tell by identity whether its reading is still the
 * latest. An empty id means that no lot is chosen.
 */
let tracedLot: Chosen = { id: '' }

/**
 * Starts no reading itself: the new object has no `of`, so body() finds it different from the
 * lot's fills and calls loadTrace.
 */
export function truyLo(lot: string) {
  tracedLot = { id: lot }
  TabLyTam._loChon = null
  chonBuoc('truy')
}

/**
 * Fingerprint of a lot's fills. Days are sorted first, so the same fills stored in another key
 * order give the same text: { b: 2, a: 1 } and { a: 1, b: 2 } both become [["a",1],["b",2]]. A lot
 * without `nhap` gives "[]", which still differs from an undefined `of`, so it is read once too.
 */
const fillsOf = ({ nhap = {} }: StorageLot) =>
  JSON.stringify(
    Object.keys(nhap)
      .sort()
      .map((day) => [day, nhap[day]]),
  )

/**
 * Reads the origin into an object of its own. `of` is set before the first await, so a drawing in
 * the meantime does not start the same reading again. It also stays set after a failure, which
 * keeps body() from retrying endlessly.
 */
async function loadTrace(lot: StorageLot) {
  // The former data is carried along so that the cards stay on screen during a new reading.
  const mine: Chosen = { id: lot.id, of: fillsOf(lot), data: tracedLot.data, dang: true }
  tracedLot = mine
  try {
    // The result goes into `mine`, not into tracedLot, which may be another object by the time the
    // answer arrives.
    mine.data = await readOrigin(lot)
  } catch (error) {
    console.error('[LyTam] origin', error)
    mine.problem = reasonOf(error)
  }
  mine.dang = false
  // A reading that has been overtaken ends silently; just the latest one redraws.
  if (tracedLot === mine) redraw()
}

/** What was read before may have changed while other books were in front. */
export function open() {
  // Without data there is nothing to refresh, and the first reading is left to body().
  const lot = loById(tracedLot.id)
  if (lot && tracedLot.data) void loadTrace(lot)
}

// ---- the book

export function view() {
  // Sorted as a copy, newest start first, so the shared list of lots keeps its own order.
  const lots = [...TabLyTam._lots].sort((a, b) => (a.ngayBatDau < b.ngayBatDau ? 1 : -1))
  // Codes begin again each year.
  const isDouble = (code: string) => lots.filter((lot) => lot.code === code).length > 1
  // The year is added just to codes that occur more than once: two lots with code 12 are told
  // apart by it, while a code 13 that occurs once stays short.
  const options = lots.map(({ id, code, bon, loai, status, nam }) => ({
    value: id,
    label: `Lô ${code} · bồn ${bon} · ${loai} · ${TT_LO[status]}${isDouble(code) ? ` · ${nam}` : ''}`,
  }))
  // The button shows whenever data is there, even during a new reading; inTruy then refuses by
  // itself.
  return html`${bookHeading('🔎 Truy tìm nguồn gốc lô latex', 'Phụ lục 7', tracedLot.data ? printButton('inTruy', '🖨 In báo cáo') : nothing)}
    <div class="k-bar align-items-center">
      <label for="ltTruyLo">Chọn lô:</label>
      <select
        class="form-select w-auto mw-100"
        id="ltTruyLo"
        @change=${({ target }: Event) => truyLo((target as HTMLSelectElement).value)}
      >
        ${choices(options, tracedLot.id, '—')}
      </select>
    </div>
    <p class="text-secondary m-0">
      Theo Danh mục nhận biết – truy tìm nguồn gốc (PL6): số lô trên bồn ⇒ Sổ bồn tồn trữ ⇒ Phiếu báo TP nhập kho (bồn
      trung chuyển) ⇒ Sổ máy ly tâm / hồ tiếp liệu – nạp liệu (theo <b>ngày ly tâm</b> ghi ở hồ) ⇒ Sổ cân xe – chất
      lượng theo xe ⇒ đội sản xuất.
    </p>
    ${body()}`
}

/**
 * The order of the checks matters: lots not known yet, no lot chosen, lot not found, reading
 * failed, nothing read so far, and at last the cards.
 */
function body() {
  const waits = notKnown('lots')
  if (waits) return waits
  if (!tracedLot.id)
    return html`<p class="m-0">
      ${
        TabLyTam._lots.length
          ? 'Chọn lô để truy xuất.'
          : 'Chưa có lô nào (lô tự mở khi bơm mủ lên bồn tồn trữ ở bước 5 · Bồn trung chuyển).'
      }
    </p>`
  const lot = loById(tracedLot.id)
  if (!lot) return html`<p class="m-0">Không tìm thấy lô.</p>`
  // The reading is put off until the current drawing is over, because loadTrace changes the state
  // being drawn. The comparison is repeated inside the microtask: several drawings may have queued
  // one, and after the first has run the fingerprint matches and the rest do nothing.
  if (tracedLot.of !== fillsOf(lot)) queueMicrotask(() => tracedLot.of !== fillsOf(lot) && loadTrace(lot))
  // Tested before the data, since loadTrace keeps the former data and an outdated origin would
  // otherwise be shown after a failed reading.
  if (tracedLot.problem)
    return failure(`Không tải được sổ các ngày nạp của lô ${lot.code}.`, tracedLot.problem, () => loadTrace(lot))
  // Seen during the first reading of a lot; later ones leave the former cards in place.
  if (!tracedLot.data)
    return html`<p class="text-secondary m-0" role="status">Đang tải sổ các ngày nạp của lô ${lot.code}…</p>`
  return [head(lot, tracedLot.data), tracedLot.data.ngays.map((day) => dayCard(day, lot))]
}

/** Latex of other tanks, which have an origin of their own. */
const fromOthers = (lot: StorageLot) =>
  mixedInto(lot, TabLyTam._lots).flatMap(({ ngay, kg, from }) =>
    from.length ? `${fmtKg(kg)} kg từ lô ${from.map(({ code }) => code).join(', ')} (${showDay(ngay)})` : [],
  )

function head(lot: StorageLot, { ngays, doi }: Origin) {
  const others = fromOthers(lot)
  // `doi` maps a team to its kilograms, so { VA: 1200, UB: 800 } gives two entries. An empty map
  // leaves a dash in the line below.
  const teams = Object.entries(doi).map(([team, kg]) => `${team} (${fmtKg(kg)} kg)`)
  return html`<section class="card">
    <div class="card-body">
      <h3 class="h6">Lô ${lot.code} · bồn ${lot.bon} · ${tenLoai(lot.loai)}</h3>
      <div>Sinh nhật ${showDay(ngaySinhNhat(lot.nhap))}</div>
      <div>Nhập ${fmtKg(tonLo(lot).nhap)} kg · ${ngays.length} ngày ly tâm</div>
      <div>Đội nguồn: ${teams.join(', ') || '—'}</div>
      ${others.length ? html`<div>Nhận thêm ${others.join('; ')}: xem cả nguồn gốc lô đó</div>` : nothing}
    </div>
  </section>`
}

/**
 * Draws one centrifuge day backwards: transfer tanks, machines, feed tanks, trucks. An empty list
 * of machines or feed tanks is said in words, so that a gap in the books is not taken for a
 * complete trace.
 */
function dayCard({ ngay, kgVaoLo, tc, may, ho, xe }: OriginDay, lot: StorageLot) {
  const transfers = tc.map(
    (row) =>
      `TC${row.bonTC ?? ''} #${row.stt ?? ''} ${row.gioDay ?? ''} · ${fmtKg(transferMass(row))} kg · NH₃ ${showRounded(row.nh3L2, 3)}`,
  )
  // The day shown is that of the batch itself, which need not be the centrifuge day of the card. A
  // batch without a type is shown with the type of the lot.
  const tanks = ho.map(
    (batch) =>
      `Hồ ${batch.hoSo} (SX ${showDay(batch._ngay)}, ${tenLoai(batch.loai || lot.loai)}, ${fmtKg(batchMass(batch, batch._xe).kg)} kg)`,
  )
  return html`<section class="card">
    <h3 class="card-header h6 m-0">Ngày ly tâm ${showDay(ngay)} · ${fmtKg(kgVaoLo)} kg vào lô</h3>
    <div class="card-body d-grid gap-1">
      <div>Bồn trung chuyển: ${transfers.join(' | ')}</div>
      <div>Máy ly tâm chạy: ${may.map(({ k, hd }) => `M${k} ${gioTuPhut(hd)}`).join(', ') || 'chưa ghi sổ 3d'}</div>
      <div>
        Hồ nạp liệu:
        ${
          tanks.length
            ? tanks.join(' · ')
            : html`<span class="text-danger"
                >không tìm thấy hồ có ngày ly tâm ${showDay(ngay)} — ghi "Ngày ly tâm" ở bước 3 · Hồ tiếp liệu</span
              >`
        }
      </div>
    </div>
    ${xe.length ? truckTable(xe) : nothing}
  </section>`
}

const truckTable = (trucks: OriginDay['xe']) =>
  html`<div class="k-scroll">
    <table class="table table-sm k-table m-0">
      <thead>
        <tr>
          <th>Ngày về</th>
          <th>Hồ</th>
          <th>Đội</th>
          <th>Điểm tiếp nhận</th>
          <th>Xe</th>
          <th class="k-num">NM nhận (kg)</th>
          <th class="k-num">DRC</th>
          <th class="k-num">NH₃</th>
          <th class="k-num">VFA</th>
        </tr>
      </thead>
      <tbody>
        ${trucks.map(
          (truck) =>
            html`<tr>
              <td>${showDay(truck._ngay)}</td>
              <td>${truck.ho}</td>
              <td>${truck.doi}</td>
              <td>${pointLabel(truck.to)}</td>
              <td>${truck.xe}</td>
              <td class="k-num">${showRounded(truckMass(truck).nhan)}</td>
              <td class="k-num">${showRounded(truck.drc, 2)}</td>
              <td class="k-num">${showRounded(truck.nh3, 3)}</td>
              <td class="k-num">${showRounded(truck.vfa, 3)}</td>
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`

/** Latex of a feed tank; null when neither the batch nor a truck tells. */
export const batchMass = (...batch: Parameters<typeof feedMass>) => ({ kg: feedMass(...batch).kg })

// ---- the paper

const place = (stored: unknown) => {
  // A name that already contains the words, in whatever case, is used as it is. Otherwise they are
  // put before the stored value, not before the looked-up name: a stored 5 becomes "điểm tiếp nhận
  // 5".
  const name = pointLabel(stored)
  return /điểm tiếp nhận/i.test(name) ? name : `điểm tiếp nhận ${String(stored ?? '')}`
}
/**
 * Puts a break before each text but the first, so three texts get two breaks and an empty list
 * gives an empty cell.
 */
const lines = (texts: readonly string[]) => texts.map((text, at) => [at ? html`<br />` : nothing, text])

/**
 * Prints what the screen has already read and starts no reading. Without a lot or data it ends
 * without a word; with data that is out of date it refuses.
 */
export function inTruy() {
  const lot = loById(tracedLot.id)
  const { data, problem, of, dang } = tracedLot
  if (!lot || !data) return
  // What is being read anew, or could not be, is not printed as it was before.
  if (problem || dang || of !== fillsOf(lot)) return refuse('Đang tải số liệu — thử lại sau giây lát')
  const others = fromOthers(lot)
  const transfer = (row: OriginDay['tc'][number]) =>
    `TC${row.bonTC ?? ''} ${row.gioDay ?? ''} – ${fmtKg(transferMass(row))} – ${showRounded(row.nh3L2, 3)}`
  const truck = (row: OriginDay['xe'][number]) =>
    `${row.doi ?? ''} · ${place(row.to)} · xe ${row.xe ?? ''} · ${fmtKg(truckMass(row).nhan)} kg`
  // One row for each centrifuge day. The lists in a row are stacked separately, so a day with two
  // transfers and five trucks has two lines in one cell and five in another, and lines at the same
  // height do not belong together.
  const table = printTable<OriginDay>(
    [
      { head: 'Ngày ly tâm', look: 'c', cell: ({ ngay }) => showDay(ngay) },
      { head: 'KL vào lô (kg)', look: 'r', cell: ({ kgVaoLo }) => fmtKg(kgVaoLo) },
      { head: html`Bồn trung chuyển (giờ đầy – kg – NH₃ lần 2)`, cell: ({ tc }) => lines(tc.map(transfer)) },
      { head: 'Hồ nạp liệu', cell: ({ ho }) => lines(ho.map((one) => `Hồ ${one.hoSo} (SX ${showDay(one._ngay)})`)) },
      { head: 'Xe / đội nguồn nguyên liệu', cell: ({ xe }) => lines(xe.map(truck)) },
    ],
    data.ngays,
  )
  return printForm(
    'Phụ lục 7',
    'BÁO CÁO TRUY TÌM NGUỒN GỐC SẢN PHẨM',
    `Ngày lập: ${showDay(today())}`,
    [
      html`<div class="text">
        <b>Sản phẩm:</b> ${tenLoai(lot.loai)} &emsp;<b>Lô:</b> ${lot.code} &emsp;<b>Bồn tồn trữ số:</b> ${lot.bon}
        &emsp;<b>Ngày sinh nhật:</b> ${showDay(ngaySinhNhat(lot.nhap))} &emsp;<b>Khối lượng nhập:</b>
        ${fmtKg(tonLo(lot).nhap)} kg${others.length ? html` &emsp;<b>Nhận thêm:</b> ${others.join('; ')}` : nothing}
      </div>`,
      table,
      html`<div class="note">
        Hồ sơ đối chiếu: Sổ theo dõi bồn tồn trữ (3f); Phiếu báo thành phẩm nhập kho (4b); Sổ kiểm tra chất lượng mủ ly
        tâm hàng ngày (3e); Sổ kiểm tra nhanh NH₃ (3g); Sổ vận hành máy ly tâm (3d); Sổ tính toán hồ tiếp liệu – nạp
        liệu (3c); Sổ cân xe – chất lượng theo xe (3b).
      </div>`,
    ],
    ['Người truy tìm', 'Phụ trách đơn vị sản xuất'],
    true,
  )
}

// The print button refers to inTruy by this name, so renaming the function means changing the
// button too.
addToWorkbook({ truyLo, inTruy })
