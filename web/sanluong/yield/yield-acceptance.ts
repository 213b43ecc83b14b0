// Accepted harvest brought in from the yield tab, for administrators: from the weighbridge system, or for a day that it
// cannot supply from the factory's spreadsheet.
import { button } from '#components/button'
import { areas } from '#records/factories'
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog, showAlert, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import {
  countedBefore,
  readAcceptanceSheet,
  sheetBefore,
  SheetError,
  type SheetRecord,
  titledDay,
} from '#sanluong/yield/core/acceptance-sheet'
import { DOIS } from '#sanluong/page'
import { changed } from '#utils/news'
import { importHarvest as importFromWex } from './yield-server'
import { isDay, showDay, showDayTime, today } from '#utils/dates'
import { collection, db, doc, getDocsFromServer, query, serverTimestamp, where, writeBatch } from '#utils/db'
import { hiddenRows, readSheets, sheetWith } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { showNumber, sum } from '#utils/numbers'
import { loadYield, yieldTab, ylDefaultDates } from './yield-state'

/**
 * Brings accepted harvest in by two ways, and both end in `readAnew` once something has been taken
 * in. One asks the server for the tab's range of days and the chosen area. The other takes a
 * picked file through the question for its day, the parsing, a confirmation with sums, the
 * comparison with what is stored and a single batch of writes. Each of those steps can end the way
 * before anything is written. The area belongs to the first way only; the spreadsheet does not
 * look at it.
 */
const outline = 'btn btn-outline-secondary btn-sm'
const AREAS = [
  { value: 'ALL', label: 'Tất cả khu vực' },
  ...Object.entries(areas).map(([value, name]) => ({ value, label: `Khu ${name} (${value})` })),
]
/**
 * Lives outside the drawing, so the choice survives a redraw. It is sent as `dvcs`, with 'ALL'
 * standing for every area.
 */
let area = 'ALL'

/** What is kept of these days is old, here and in the company's report. */
function readAnew() {
  changed('yield')
  // The promise is handed back so that a caller who awaits it finishes only after the load.
  return loadYield()
}

async function wexSync() {
  if (!me.isAdmin) return showAlert('Chỉ admin được lấy lại dữ liệu WEX.')
  // Runs before the dates are taken from `yieldTab`, so that dates it sets are the ones sent. The
  // check after it still stops the sync when one is empty.
  ylDefaultDates()
  const { from, to } = yieldTab
  if (!from || !to) return showAlert('Chọn khoảng ngày')
  let answer
  try {
    // Failure comes in two forms: a call that throws, told with its reason, and an answer whose
    // `success` is false, told with the server's message. Neither reads the tab anew.
    answer = await importFromWex({ dvcs: area, ngay1: from, ngay2: to, clearExisting: false })
  } catch (error) {
    return showAlert(`Lỗi WEX: ${reasonOf(error)}`)
  }
  const { success, message, harvestImported } = answer
  if (!success) return showAlert(`❌ ${message || 'Đồng bộ thất bại'}`)
  const count = harvestImported > 0 ? ` · ${harvestImported} phiếu khai thác` : ''
  await showAlert(`✅ ${message || 'Đồng bộ WEX xong'}${count}`)
  await readAnew()
}

// ---- the spreadsheet

/** The day that the sheet is of; nothing when the person leaves. */
function askDay() {
  return new Promise<string | undefined>((answer) => {
    // Starts with the end of the tab's range, or with today when there is none, and follows each
    // keystroke.
    let day = yieldTab.to || today()
    let sure = false
    openDialog({
      title: '📄 Nhập nghiệm thu từ Excel',
      guard: false,
      body: () =>
        html`<label class="form-label d-block"
          >Ngày nghiệm thu của file Excel (YYYY-MM-DD):
          <input
            class="form-control mt-1"
            id="ylNgayExcel"
            .defaultValue=${day}
            @input=${({ target }: Event) => (day = (target as HTMLInputElement).value.trim())}
        /></label>`,
      save: {
        label: 'Tiếp tục',
        run() {
          if (!isDay(day)) throw new Error('Ngày không hợp lệ (định dạng YYYY-MM-DD).')
          // Days written YYYY-MM-DD sort as text in the order of time, so '2024-03-10' >
          // '2024-03-09' is enough. Today itself is accepted.
          if (day > today()) throw new Error(`Ngày ${showDay(day)} chưa tới.`)
          sure = true
        },
      },
      // The only place that answers, for going on and for leaving alike. `sure` is set after both
      // checks have passed, so a typed day that was refused or abandoned gives undefined.
      closed: () => answer(sure ? day : undefined),
    })
  })
}

/** What becomes of a sheet: whether its rows are added, and the rows of an earlier one that go. */
interface Decision {
  /**
   * Three pairs occur: add and remove nothing, add and remove the earlier rows (a replacement), or
   * remove them without adding (an import taken back). Leaving is no Decision but undefined.
   */
  add: boolean
  remove: readonly { id: string }[]
}

/** Asks when the day holds the same already: acceptance is added up, so it would count twice. */
async function decide(rows: readonly SheetRecord[], day: string): Promise<Decision | undefined> {
  // Asks the server and not the local cache, because rows that somebody else imported a moment ago
  // must be found too.
  const { docs } = await getDocsFromServer(query(collection(db, HARVEST), where('importDate', '==', day)))
  // The document's id is spread last, so it wins over a field of that name; the deletion later
  // relies on it.
  const stored = docs.map((one) => ({ ...(one.data() as HarvestRecord), id: one.id }))
  const { units, whole } = countedBefore(rows, stored, DOIS)
  const addition = { add: true, remove: [] }
  // No unit is there twice, so the rows go in without a further question.
  if (!units.length) return addition
  const title = '⚠️ Số liệu sẽ bị tính HAI LẦN'
  const what = whole
    ? `File này đã được nhập cho ngày ${showDay(day)}.`
    : `Ngày ${showDay(day)} đã có nghiệm thu của ${units.length} đơn vị trong file: ${units.join(', ')}.`
  const text = `${what}\nNhập nữa thì sản lượng của các đơn vị này được cộng thêm một lần.`
  const before = sheetBefore(rows, stored, DOIS)
  const [first] = before
  // Without rows of an earlier sheet there is nothing to replace, which leaves only a yes or no to
  // adding on top.
  if (!first)
    return (await ask({ title, text, yes: 'Vẫn nhập thêm', no: 'Không nhập', danger: true })) ? addition : undefined
  // A row without `tongQKho` counts as 0: 1200, missing and 300 give 1500 kg.
  const kg = before.reduce((sum, { tongQKho = 0 }) => sum + tongQKho, 0)
  const earlier = `Lần nhập Excel lúc ${showDayTime(first.importedAt)}: ${before.length} dòng, ${showNumber(kg)} kg quy khô.`
  return new Promise((answer) => {
    let decision: Decision | undefined
    // The choice is stored before the dialog closes, because `closed` answers with whatever
    // `decision` holds by then. Closing without a choice leaves it undefined, and the import
    // stops.
    const choose = (dialog: Dialog, chosen: Decision) => {
      decision = chosen
      dialog.close()
    }
    openDialog({
      title,
      body: () =>
        html`<div class="k-lines">${text}</div>
          <p class="mb-0 mt-2">${earlier}</p>`,
      cancel: 'Không nhập',
      buttons: (dialog) => button('Vẫn nhập thêm', () => choose(dialog, addition), { look: 'btn btn-outline-danger' }),
      save: {
        label: whole ? `Gỡ khỏi ngày ${showDay(day)}` : 'Thay lần nhập đó',
        danger: whole,
        // When the whole file is there already, adding it again makes no sense, so its rows are
        // only removed. Otherwise the earlier rows go and the new ones come in.
        run: (dialog) => choose(dialog, { add: !whole, remove: before }),
      },
      closed: () => answer(decision),
    })
  })
}

export async function importHarvest(file: Blob) {
  if (!me.isAdmin) return showAlert('Chỉ admin được nhập nghiệm thu từ Excel.')
  const day = await askDay()
  if (!day) return
  try {
    const sheet = sheetWith(await readSheets(file, { merged: true }), 'đơn vị', 'DRC')
    const rows = readAcceptanceSheet(sheet?.rows ?? [], day)
    if (!rows.length) return await showAlert('Không có dòng dữ liệu hợp lệ')
    const titled = titledDay(sheet?.rows ?? [])
    const notes = hiddenRows(sheet ?? {})
    // A different day in the title is only a warning, put before the other notes; the rows keep
    // the day that was typed.
    if (titled && titled !== day) notes.unshift(`Tiêu đề file ghi ngày ${showDay(titled)}, không phải ${showDay(day)}`)
    const told = notes.map((text) => `\n⚠ ${text}`).join('')
    // Columns that were exchanged, or tonnes for kilograms, show in the sums.
    const [fresh, dry] = (['muNuoc', 'tongQKho'] as const).map((name) =>
      showNumber(sum(rows.map((row) => row[name])), 0),
    )
    const sums = `\nTổng: ${fresh} kg mủ nước, ${dry} kg quy khô.`
    if (!(await showConfirm(`Nhập ${rows.length} dòng nghiệm thu cho ngày ${day}?${sums}${told}`))) return
    const decision = await decide(rows, day)
    if (!decision) return
    const { add, remove } = decision
    // Deletions and additions share one batch, which is stored whole or not at all. Done apart, a
    // failure between them could leave the day with both imports or with neither.
    const batch = writeBatch(db)
    for (const { id } of remove) batch.delete(doc(db, HARVEST, id))
    // The server fills in the time at the commit, so all rows of one import carry the same one,
    // whatever the clock of this computer says.
    const stamps = { importedAt: serverTimestamp(), importedBy: me.id }
    if (add) for (const row of rows) batch.set(doc(collection(db, HARVEST)), { ...row, ...stamps })
    await batch.commit()
    const gone = `${remove.length} dòng đã nhập trước`
    await showAlert(
      add
        ? `✅ Đã nhập ${rows.length} dòng nghiệm thu${remove.length ? `, thay ${gone}` : ''}`
        : `✅ Đã gỡ ${gone} khỏi ngày ${showDay(day)}`,
    )
  } catch (error) {
    // A SheetError carries a text meant for the person and is shown as it is; other errors get a
    // prefix and their reason.
    return showAlert(error instanceof SheetError ? error.message : `Lỗi import: ${reasonOf(error)}`)
  }
  // Reached only after a commit: refusals, cancelled questions and errors have all returned
  // before.
  await readAnew()
}

async function chosen({ target }: Event) {
  const field = target as HTMLInputElement
  // The file is taken out first, since emptying the field's value also empties its list of files.
  const [file] = field.files ?? []
  field.value = '' // the same file can be chosen again
  if (file) await importHarvest(file)
}

/** For the tab's tools. */
export const acceptanceTools = () =>
  me.isAdmin
    ? html`<select
          class="form-select form-select-sm w-auto"
          id="ylDvcs"
          aria-label="Khu vực tiếp nhận"
          @change=${({ target }: Event) => {
            area = (target as HTMLSelectElement).value
            redraw()
          }}
        >
          ${choices(AREAS, area)}
        </select>
        ${busyButton('🔄 Đồng bộ WEX', wexSync, { look: outline, busy: 'Đồng bộ…', id: 'ylWex' })}
        <label class=${outline}
          >📄 Nhập Excel
          <input type="file" class="visually-hidden" id="ylExcel" accept=".xlsx,.xls,.csv" @change=${chosen}
        /></label>`
    : nothing

publish({ wexSync, importHarvest })
