// The technical department's workbook into the programme: a whole year where nothing is there yet, later only what is new.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { uploadZone } from '#components/fields/upload-zone'
import {
  type DiaryRow,
  FERTILISER_CONFIG,
  FERTILISER_DIARY,
  FERTILISER_HISTORY,
  FERTILISER_PLANS,
  type HistoryEntry,
  type LotPlan,
  type YearConfig,
} from '#records/fertiliser'
import { readLotPlaces } from '#sanluong/lots/former-places'
import { collection, db, doc, runTransaction } from '#utils/db'
import { showDay } from '#utils/dates'
import { readSheets } from '#utils/papers/excel'
import { showNumber } from '#utils/numbers'
import { readRows } from '#utils/lists/whole-collection'
import { amountsByKind } from './calculations'
import { configChanges, emptyConfig } from './config'
import {
  isWriteBlocked,
  createMissing,
  addHistory,
  catalogLots,
  teamCodeOf,
  teamIdOf,
  loadYear,
  SanluongBonPhan,
  stamp,
  programme,
} from './programme'
import { foldingCard, showHectares, kindsText } from './texts'
import { type Comparison, type Deleted, docWorkbook, giuCfg, type ParsedWorkbook, soSanhBoSung } from './workbook'
import { downloadTemplate } from './workbook-template'

/** What was deleted here never comes back; undefined: nobody knows, since the history cannot be read. */
export async function readDeleted(year: number): Promise<Deleted | undefined> {
  // The history of the year names the removed rows by id, under xoaNkId for the diary and xoaKhId
  // for the plans. A failed read gives undefined instead of empty sets, because empty sets would
  // say that nothing was deleted, and every removed row would come back as new.
  try {
    const entries = await readRows<HistoryEntry>(collection(db, FERTILISER_HISTORY), [['nam', '==', year]])
    // flatMap takes a lone id as well as a list of them, and an entry without the key adds
    // nothing.
    const ids = (key: 'xoaNkId' | 'xoaKhId') => new Set(entries.flatMap((one) => one[key] ?? []))
    return { nk: ids('xoaNkId'), kh: ids('xoaKhId') }
  } catch (error) {
    console.warn('[bón phân] lịch sử xoá:', error)
    return undefined
  }
}

/**
 * What choose hands to the preview, and the preview to _napBoSungOk. The dialogs pass it through
 * this one module variable, so it holds one file at a time.
 */
interface Pending {
  /**
   * The comparison as the preview shows it; saving makes a new one from `res`.
   */
  ss: Comparison
  res: ParsedWorkbook
  file: string
  /**
   * The ticks of the preview, changed in place by its checkboxes and read when saving.
   */
  take: { nk: boolean; lo: boolean; cfg: boolean }
}
/**
 * Set by choose before the preview opens and cleared when that closes; without it _napBoSungOk
 * writes nothing.
 */
let pending: Pending | undefined

/** The file beside what the server has now. Throws what people read. */
async function compare(res: ParsedWorkbook): Promise<Comparison> {
  // The comparison reads programme.plans and programme.diary, so the year of the file is loaded
  // first. A year that came only in part must stop here: each row missing from it would count as
  // new.
  await loadYear(res.nam, true)
  if (programme.problem) throw new Error(`Không tải đủ dữ liệu của năm (${programme.problem}). Thử lại sau.`)
  const deleted = await readDeleted(res.nam)
  if (!deleted) throw new Error('Không đọc được lịch sử xoá, nên chưa biết dòng nào đã bị xoá trong app. Thử lại sau.')
  // Sorts the rows into new, known, deleted and differing ones, and writes nothing.
  return soSanhBoSung(res, programme.plans, programme.diary, deleted)
}

/** Doses that were entered for the year stay, unless somebody asks for those of the file: it may be last year's, copied. */
export const importChoices = (
  { nkMoi, loMoi }: Pick<Comparison, 'nkMoi' | 'loMoi'>,
  { cfg }: Pick<ParsedWorkbook, 'cfg'>,
  full: boolean,
) => ({ nk: nkMoi.length > 0, lo: loMoi.length > 0, cfg: full && !programme.cfg && Object.keys(cfg).length > 0 })

/**
 * Reads the file, compares it, puts the teams right and opens the preview. Whatever throws on the
 * way ends as text in the chooser, which then stays open for another file.
 */
async function choose(files: File[], full: boolean, dialog: Dialog) {
  const [file] = files
  if (!file) return
  try {
    const res = docWorkbook(await readSheets(file, { merged: true }), catalogLots())
    // Plans and diary are compared with the year on screen, so a file of 2025 is refused while
    // 2026 is shown.
    if (res.nam !== programme.nam)
      throw new Error(`File là của năm ${res.nam}, màn hình đang xem năm ${programme.nam}. Đổi năm rồi nạp lại.`)
    // Rows in `ss` are the same objects as in `res`, so the teams set below reach the preview too,
    // and also the second comparison when saving.
    const ss = await compare(res)
    // In January December's bags come out of the stock of the team that had the lot then.
    const then = await readLotPlaces()
    // Sets the team and part that had the lot on the day of the row, in place of those docWorkbook
    // took from the catalog as it is now. Where the lot is not in the catalog, or nothing is found
    // for that day, the row keeps what it has.
    for (const row of res.nk) {
      const lot = catalogLots().get(row.loKey)
      const { idphongban, idbophan } = (lot && then(lot, row.ngay)) ?? row
      Object.assign(row, { idphongban, idbophan })
    }
    // The catalog knows whose lot it is; rights go by the team's id, balances by its code.
    for (const row of [...res.plans, ...res.nk]) {
      // The order matters: the code comes from the id where there is one, and only then is a
      // missing id looked up from the code. A row without an id keeps 'VA' from the file, and the
      // next line finds the id for 'VA'.
      row.doi = teamCodeOf(row.idphongban) || row.doi
      row.idphongban ||= teamIdOf(row.doi)
    }
    // Must be set before preview(), which takes it for granted.
    pending = { ss, res, file: file.name, take: importChoices(ss, res, full) }
    dialog.close()
    preview()
  } catch (error) {
    // The dialog shows its problem only once it is drawn again, hence the redraw.
    dialog.problem = `✕ Không đọc được file: ${reasonOf(error)}`
    redraw()
  }
}

/**
 * `full` changes the words shown here and, through choose, whether the configuration may be ticked
 * beforehand; reading and comparing are the same for both.
 */
function chooser(full: boolean) {
  const dialog = openDialog({
    title: full ? '📥 Nạp chương trình bón phân từ Excel' : '📥 Nạp bổ sung từ Excel',
    guard: false,
    body: () =>
      html`<p>
          ${
            full
              ? programme.cfg
                ? `Năm ${programme.nam} chưa có kế hoạch lô: file sẽ nạp kế hoạch lô và nhật ký. Định lượng đã nhập trong app giữ nguyên, trừ khi bạn chọn lấy theo file.`
                : `Năm ${programme.nam} chưa có dữ liệu: file sẽ nạp cả kế hoạch lô, nhật ký và định lượng.`
              : 'Chỉ thêm những gì app chưa có: dòng nhật ký mới, lô mới. Kế hoạch và nhật ký đã có trong app giữ nguyên; dòng đã xoá trong app không trở lại.'
          }
        </p>
        ${uploadZone({
          text: '📎 Kéo thả hoặc chọn file "Theo dõi bón phân"',
          accept: '.xlsx,.xls',
          pick: (files) => void choose(files, full, dialog),
        })}
        <div class="mt-3">
          ${busyButton('⬇ Tải file mẫu của năm', downloadTemplate, { look: 'btn btn-outline-secondary', busy: 'Đang tạo file…' })}
        </div>`,
  })
}

/** A whole year, where there is none yet. */
export async function napExcel() {
  // Both ways in stop silently without the right or while writing is blocked; _napBoSungOk checks
  // the same again, since either may change while a dialog is open.
  if (isWriteBlocked() || !me.may('garden.manage')) return
  // A configuration alone does not stop the import of a whole year; the chooser then says that the
  // doses entered stay.
  if (programme.plans.length || programme.diary.length)
    return showAlert(
      `Năm ${programme.nam} đã có kế hoạch hoặc nhật ký trong app — dùng "Nạp bổ sung" để thêm phần còn thiếu.`,
    )
  chooser(true)
}
export function napBoSung() {
  if (!isWriteBlocked() && me.may('garden.manage')) chooser(false)
}

// ---- the preview

const MAX_SHOWN = 50
/**
 * A folding list with its full count in the title but at most MAX_SHOWN rows: of 53 rows it shows
 * 50 and then "… và 3 dòng nữa". No rows, no card.
 */
const list = <Row>(title: string, rows: readonly Row[], line: (row: Row) => unknown) =>
  rows.length
    ? foldingCard(
        `${title} (${showNumber(rows.length)})`,
        html`<ul class="m-0 py-2">
          ${rows.slice(0, MAX_SHOWN).map((row) => html`<li>${line(row)}</li>`)}
          ${rows.length > MAX_SHOWN ? html`<li>… và ${rows.length - MAX_SHOWN} dòng nữa</li>` : nothing}
        </ul>`,
      )
    : nothing

const ofDiary = ({ loCode, ngay, lan, bao }: DiaryRow) =>
  `${loCode} · ${showDay(ngay)} · lần ${lan} · ${kindsText(amountsByKind(bao))}`
/**
 * A plan without a `cocau` is shown as a lot that gets no fertiliser.
 */
const ofPlan = ({ loCode, cocau, dt }: LotPlan) => `${loCode} · ${cocau || 'không bón'} · ${showHectares(dt)} ha`

/**
 * The parts of `pending` are taken out once, so the body can still be drawn after `closed` has
 * cleared the variable.
 */
function preview() {
  const { ss, res, file, take } = pending!
  // A checkbox that writes into the `take` object shared with `pending`; a copy of it here would
  // leave _napBoSungOk with the first choices. The one for the configuration can be ticked
  // whenever the file has any, even where importChoices left it off.
  const tick = (key: keyof Pending['take'], label: string, possible: boolean) =>
    html`<label class="d-block mb-2"
      ><input
        class="form-check-input"
        type="checkbox"
        ?disabled=${!possible}
        .checked=${take[key]}
        @change=${({ target }: Event) => (take[key] = (target as HTMLInputElement).checked)}
      />
      ${label}</label
    >`
  openDialog({
    title: `📥 ${file}`,
    size: 'lg',
    guard: false,
    body: () =>
      html`${tick('nk', `Thêm ${ss.nkMoi.length} dòng nhật ký mới`, ss.nkMoi.length > 0)}
        ${tick('lo', `Thêm ${ss.loMoi.length} lô mới vào kế hoạch`, ss.loMoi.length > 0)}
        ${tick(
          'cfg',
          `Cập nhật định lượng, phân bổ, đơn giá theo file${programme.cfg ? ' (thay số đang có trong app)' : ''}`,
          Object.keys(res.cfg).length > 0,
        )}
        <p class="text-secondary">
          Bỏ qua: ${ss.nkDaCo} dòng nhật ký đã nạp trước, ${ss.nkDaXoa} dòng và ${ss.loDaXoa} lô đã xoá trong app.
        </p>
        <div class="d-grid gap-2">
          ${list('Nhật ký mới', ss.nkMoi, ofDiary)} ${list('Lô mới', ss.loMoi, ofPlan)}
          ${list('Nhật ký trùng với dòng đội ghi trong app — không nạp', ss.nkTrung, ({ r }) => ofDiary(r))}
          ${list(
            'Nhật ký khác giữa file và app — app giữ nguyên, file đúng thì sửa trong app',
            ss.nkKhac,
            ({ r, app }) =>
              `${ofDiary(r)} (app: ${showDay(app.ngay)} · lần ${app.lan} · ${kindsText(amountsByKind(app.bao))})`,
          )}
          ${list(
            'Lô khác giữa file và app — app giữ nguyên',
            ss.loKhac,
            ({ p, thay }) =>
              `${p.loCode}: ${thay.map(({ k, tu, den }) => `${k} ${tu || '∅'} → ${den || '∅'}`).join('; ')}`,
          )}
          ${list('Dòng không đọc được', res.boQua, (why) => why)}
          ${list('⚠ Dòng có thể gõ nhầm — xem lại trước khi nạp', res.nghi, (why) => why)}
        </div>`,
    cancel: 'Huỷ',
    save: { label: '➕ Nạp bổ sung', busy: 'Đang ghi…', run: _napBoSungOk },
    closed: () => (pending = undefined),
  })
}

/** False: the preview stays open. */
async function _napBoSungOk(): Promise<boolean> {
  // Returns true once all is written. With nothing ticked it throws, so that people read why
  // nothing happened.
  if (!pending || !me.may('garden.manage') || isWriteBlocked()) return false
  const { res, file, take } = pending
  if (!take.nk && !take.lo && !take.cfg) throw new Error('Chưa chọn mục nào để nạp.')
  const { nam } = res
  const { updatedAt, updatedBy, updatedByName } = stamp()
  // Spread last into diary rows and plans alike, so these fields win over any the row brought
  // along.
  const by = { createdBy: updatedBy, updatedAt, updatedBy }
  let done: { nk: number; lo: number }
  let ss: Comparison
  try {
    // From here on only this comparison counts: a row that somebody entered or deleted since the
    // preview opened is sorted anew, and the numbers written may differ from those shown.
    ss = await compare(res) // the preview may have stood open while people worked on
    // formAt is no field of the stored row: it is taken out and becomes createdAt, so a row keeps
    // the time at which its form was sent. Rows without one get the time of this import.
    const diary = ss.nkMoi.map(({ formAt, ...row }) => ({
      ...row,
      createdAt: formAt ?? updatedAt,
      createdByName: 'Google Form (nạp bổ sung)',
      ...by,
    }))
    const plans = ss.loMoi.map((plan) => ({
      ...plan,
      createdAt: updatedAt,
      updatedByName,
      source: 'excel-bosung',
      ...by,
    }))
    // Only what createMissing returns is counted. This runs before the transaction because the
    // text of the history entry names both counts.
    done = {
      nk: take.nk ? (await createMissing(FERTILISER_DIARY, diary)).length : 0,
      lo: take.lo ? (await createMissing(FERTILISER_PLANS, plans)).length : 0,
    }
    // The configuration and its history entry go in together, so neither is stored without the
    // other.
    await runTransaction(db, async (transaction) => {
      const place = doc(db, FERTILISER_CONFIG, String(nam))
      // Read inside the transaction and not taken from programme.cfg, so the merge starts from
      // what is stored at that moment.
      const stored = take.cfg ? ((await transaction.get(place)).data() as YearConfig | undefined) : undefined
      if (take.cfg) {
        // giuCfg keeps the decisions made in the app; `nam` is set last, whatever either side
        // holds.
        const cfg = { ...giuCfg(stored ?? emptyConfig(nam), res.cfg), nam }
        const hanhDong = `Nạp bổ sung: cập nhật định lượng/phân bổ/đơn giá từ ${file}`
        transaction.set(place, { ...cfg, updatedAt, updatedBy, updatedByName, source: 'excel-bosung' })
        // For a year without a stored configuration the changes are told against null, not against
        // the empty one used for merging.
        addHistory(transaction, { nam, loai: 'cfg', hanhDong, thayDoi: configChanges(stored ?? null, cfg) })
      }
      const skipped = ss.nkTrung.length ? ` (bỏ qua ${ss.nkTrung.length} dòng trùng app)` : ''
      const hanhDong = `Nạp bổ sung ${file}: ${done.nk} dòng nhật ký, ${done.lo} lô mới${skipped}`
      addHistory(transaction, { nam, loai: 'nk', hanhDong })
    })
  } catch (error) {
    // Also catches a failed second comparison, so its message appears behind "Lỗi khi ghi" too.
    // The hint about loading again rests on ids that docWorkbook builds from the content of a row.
    throw new Error(
      `Lỗi khi ghi: ${reasonOf(error)}\nNạp lại lần nữa không bị nhân bản (dòng đã ghi sẽ được bỏ qua).`,
      { cause: error },
    )
  }
  // Loads the year again, so that `programme` has the rows just written.
  await loadYear(nam, true)
  const config = take.cfg ? ', cập nhật định lượng/phân bổ' : ''
  // Plans that differ were not written, so they are named once more here.
  const differ = ss.loKhac.length
    ? `\n\n${ss.loKhac.length} lô khác giữa file và app — app giữ nguyên, xem lại ở bảng lúc nạp.`
    : ''
  // Not awaited: the true below has to reach the dialog without waiting for somebody to close the
  // alert.
  void showAlert(`✅ Đã nạp bổ sung: ${done.nk} dòng nhật ký, ${done.lo} lô mới${config}.${differ}`)
  return true
}

Object.assign(SanluongBonPhan, { napExcel, napBoSung, _napBoSungOk })
Object.assign(SanluongBonPhan._calc, { soSanhBoSung, giuCfg, docWorkbook })
