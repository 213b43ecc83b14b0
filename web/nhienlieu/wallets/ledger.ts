// The ledger: all movements of the period, and whether they agree with what the pumps gave.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { reading } from '#components/tables/reading'
import { empty, failure, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { type Tile, tiles } from '#components/tables/tiles'
import { FUEL_LEDGER, FUEL_PENDING, type FuelDay, type LedgerEntry, type PendingFill } from '#records/fuel'
import { collection, db } from '#utils/db'
import { showNumber } from '#utils/numbers'
import { unaccented } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import { coDau, shortYearDay } from '#nhienlieu/core/format'
import { doiChieu, newestFirst, TEN_KIEU, ledgerTotals } from '#nhienlieu/core/wallets'
import { page, type Period } from '#nhienlieu/page'
import { napChiTiet } from '#nhienlieu/station/load'
import { bangButToan, type Entry } from './entries'

/**
 * The period stays with what was read for it, so that view can tell whether the data still fits
 * the period in front.
 */
interface Read extends Period {
  entries: Entry[]
  pending: PendingFill[]
  /** Null when the station's days could not be read. */
  days: FuelDay[] | null
}

/**
 * The kind picked in the filter, '' for all. It lives outside view because each redraw needs it
 * again, for the rows and for the choice shown in the field.
 */
let kieu = ''

/** Entries, waiting fills and the station's days are of one moment: older ones would seem to disagree. */
const ledger = reading('Không tải được sổ:', async (): Promise<Read> => {
  // Taken once, before anything is awaited: all three reads and the result keep this period even
  // if another is picked meanwhile.
  const { tu, den } = page.khoang
  // Both ends count, so a movement on the day `den` itself is still in the period.
  const inPeriod = <Row>(name: string) =>
    readMany<Row>(collection(db, name), [
      ['ngay', '>=', tu],
      ['ngay', '<=', den],
    ])
  // All three start together. Entries and waiting fills must both arrive, or the whole reading
  // fails; the station's days may fail alone and become null, so the ledger still shows and only
  // the comparison goes without a figure.
  const [found, waiting, days] = await Promise.all([
    inPeriod<LedgerEntry>(FUEL_LEDGER),
    inPeriod<PendingFill>(FUEL_PENDING),
    napChiTiet(tu, den).catch((error) => {
      console.error('đối chiếu', error)
      return null
    }),
  ])
  // The id is spread last, so it wins over a stored field of that name. The order matters to
  // bangButToan, which keeps the front of the list.
  const entries = newestFirst(found.map(({ id, data }) => ({ ...data, id })))
  return { tu, den, entries, pending: waiting.map(({ data }) => data), days }
})
/**
 * Also serves as the retry after a failure and as the callback after a cancellation; each time all
 * three lists are read anew.
 */
export const open = ledger.load

const HINT =
  'Lượt đổ ở trạm (từ ngày bắt đầu trừ ví) phải bằng phần đã trừ vào ví cộng phần đang chờ gán. Lệch thường do đồng bộ chưa chạy (mỗi giờ 5–22h) — xem lại sau giờ kế tiếp.'

function check(read: Read): Tile {
  const label = 'Đối chiếu với trạm bơm'
  const batDau = page.cfgVi.ngayBatDau
  // Without a start day there is nothing to compare from. The note tells settings that could not
  // be read from settings that hold no day.
  if (!batDau)
    return {
      label,
      value: '—',
      note: page.cfgViHong ? 'Không đọc được thiết lập ví' : 'Chưa bật trừ ví tự động',
    }
  const { lech, khop, tram, from } = doiChieu({ ...read, batDau })
  // Tested against null on purpose: a difference of 0 is a real result and must reach the lines
  // below.
  if (lech === null) return { label, value: '—', note: 'Không đọc được số liệu trạm của kỳ này', title: HINT }
  return {
    label,
    value: khop ? 'Khớp' : coDau(lech),
    unit: khop ? '' : 'lít',
    colour: khop ? undefined : 'var(--k-bad)',
    note: `Trạm ${showNumber(tram, 1)} L = trừ ví + chờ gán · từ ${shortYearDay(from)}`,
    title: HINT,
  }
}

/**
 * Counts all entries of the period, not the filtered ones, so the tiles stay put while someone
 * searches.
 */
function figures(read: Read) {
  const { cap, tru, dieuChinh, soCap, soDo } = ledgerTotals(read.entries)
  // Asked even without a start day, because the tile of waiting litres is shown in that case too.
  const { cho } = doiChieu({ ...read, batDau: page.cfgVi.ngayBatDau })
  const litres = { decimals: 1, unit: 'lít' }
  return tiles(
    [
      {
        label: 'Cấp trong kỳ',
        value: cap,
        ...litres,
        note: `${soCap} phiếu cấp${dieuChinh ? ` · điều chỉnh ${coDau(dieuChinh)} L` : ''}`,
      },
      { label: 'Đã trừ vào ví', value: tru, ...litres, note: `${soDo} lượt đổ` },
      {
        label: 'Chờ gán ví (trong kỳ)',
        value: cho,
        ...litres,
        note: 'Thẻ chưa gắn người',
        colour: cho > 0 ? 'var(--k-warn)' : undefined,
      },
      check(read),
    ],
    'Sổ cái trong kỳ',
  )
}

/**
 * Both filters must hold, and an empty one lets everything through. Typed words and fields both
 * pass through unaccented, so accents make no difference. The fields are joined to one text:
 * besides name and number, the note, maker, reason and card are searched, but not the fuel or the
 * litres.
 */
function chosen(entries: readonly Entry[]) {
  const words = unaccented(typed('timSC'))
  return entries.filter(
    (one) =>
      (!kieu || one.kieu === kieu) &&
      (!words ||
        unaccented(
          [one.hoTen, one.maNV, one.ghiChu, one.nguoiLap, one.canCu, one.the].map((text) => text ?? '').join(' '),
        ).includes(words)),
  )
}

function veBangSC({ entries }: Read) {
  const shown = chosen(entries)
  // Passing `open` makes a cancellation reload the ledger, so rows and tiles change together.
  if (shown.length) return bangButToan(shown, { huy: open })
  // Entries exist but the filter hides them, which needs another message than a period without
  // any.
  if (entries.length) return empty('Không có bút toán khớp bộ lọc.', nothing, '📒')
  // Says that deduction is off only when the settings were read and hold no start day; after a
  // failed read that is not known.
  const off = page.cfgVi.ngayBatDau || page.cfgViHong ? '' : 'Trừ ví tự động chưa bật; '
  return empty('Chưa có bút toán nào trong kỳ.', `${off}phiếu cấp, lượt đổ trừ ví sẽ hiện ở đây.`, '📒')
}

export function view() {
  const { problem, data: so } = ledger
  if (problem) return failure('Không tải được sổ:', problem, () => void open())
  const { tu, den } = page.khoang
  // Data of another period counts as not yet read, so old figures never stand under the new dates
  // while the next answer is on its way.
  const read = so?.tu === tu && so.den === den ? so : undefined
  // Undefined before the data is there and 0 when nothing matches; the header shows no count in
  // either case.
  const count = read && chosen(read.entries).length
  return html`${read ? figures(read) : nothing}
    <section class="card">
      <div class="card-header k-bar align-items-center">
        <h2 class="h6 m-0">Sổ cái</h2>
        <span class="text-secondary">${count ? `${count} bút toán` : nothing}</span>
        ${filterSelect(
          'locSC',
          'Loại bút toán',
          choices(
            Object.entries(TEN_KIEU).map(([value, label]) => ({ value, label })),
            kieu,
            'Tất cả bút toán',
          ),
          (value) => (kieu = value),
          'k-push',
        )}
        ${filterSearch('timSC', 'Tìm trong sổ', 'Tên, mã NV, thẻ, căn cứ…')}
      </div>
      ${read ? veBangSC(read) : empty('Đang tải sổ…', nothing, '📒')}
    </section>`
}
