// "+ Đợt mới": a full compartment goes into production.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { selectField } from '#components/fields/select-field'
import { BLENDING, type BlendingTank } from '#records/blending'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { campaignLabel } from '#sanxuat/lines/core/line-days'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { SxPerm } from '#sanxuat/perm'
import { knownShifts, productionShifts, shiftsOfLine } from '#sanxuat/shifts/shift-plans'
import { gradeChoices } from '#sanxuat/processing/stage-parameters'
import { newRecordId } from '#sanxuat/lines/line-save'
import {
  compartmentById,
  loadWorkableCompartments,
  compartmentOf,
  compartmentRow,
  type WorkableCompartment,
} from '#sanxuat/lines/line-compartment'
import { productLabel } from '#sanxuat/lots/factory-lots'
import { processing } from '#sanxuat/processing/processing-state'
import { collection, db, doc, getDocsFromServer, query, runTransaction, where } from '#utils/db'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { openCampaigns } from './campaign-block'
import { chooseTarget } from './campaign-steps'
import { showStage } from '#sanxuat/processing/stage-in-view'
import { gradeOfScrap } from '#sanxuat/stages'
import { thisMoment } from '#utils/dates'
import { changed } from '#utils/news'

/**
 * The grade that goes with the scrap category of the compartment; '' when the compartment or a
 * grade for it is not found.
 */
const suggested = (compartment: string) => gradeOfScrap(compartmentById(compartment)?.binCategory) ?? ''

/**
 * Looks through the campaigns already known on this machine. One that somebody else has just
 * opened may be lacking, which is why `createCampaign` asks the server again.
 */
const campaignIn = (line: string, compartment: string) =>
  openCampaigns(line).find(({ storageCompartment }) => storageCompartment === compartment)

/**
 * A status other than 'full' is shown as being in work. The ending about an open campaign warns
 * that choosing this compartment leads to the existing campaign and makes no second one.
 */
function label(line: string, { id, name, status, category, weight }: WorkableCompartment) {
  const state = status === 'full' ? 'Đã đầy' : 'Đang CB'
  const open = campaignIn(line, id) ? ' — đang sản xuất (đã mở)' : ''
  return `${name} — ${state} · ${category} (${showNumber(weight, 0)} kg)${open}`
}

export async function openNewCampaign(line: string): Promise<void> {
  if (!SxPerm.guard('mes', 'edit', 'say')) return
  // The day is kept from here on. If another day is chosen while the dialog is open, the campaign
  // still goes to the day named in its text.
  const day = processing.date
  if (!day) return notify('Chọn Ngày thực hiện trước', 'warning')
  notify('Đang tải ngăn...', 'info')
  let compartments: readonly WorkableCompartment[]
  try {
    compartments = await loadWorkableCompartments()
  } catch (error) {
    console.error('[ngăn]', error)
    return notify('Không tải được danh sách ngăn. Kiểm tra mạng rồi thử lại.', 'error')
  }
  // Past this point there is at least one compartment, which the `!` in the first choice relies
  // on.
  if (!compartments.length)
    return notify('Chưa có ngăn "Đã đầy/Đang CB" — tạo/đóng ngăn ở bước Ngăn lưu trữ trước.', 'warning')

  // One object shared by the two fields and the save button: the fields write into it, `body`
  // reads it at each drawing, and `createCampaign` gets it as it stands when saved. The product
  // may still be ''.
  const chosen = { bin: compartments[0]!.id, product: suggested(compartments[0]!.id) }
  const look = { look: 'mb-3', required: true }
  openDialog({
    id: 'mtNewDot',
    title: '+ Đợt mới — chọn ngăn lưu trữ',
    leaveOutside: true,
    guard: false,
    // Another compartment brings its own suggested grade with it. Where it suggests none, the
    // product chosen before stays instead of being emptied.
    body: () =>
      html`${selectField(
          'mtNewDotBin',
          'Ngăn lưu trữ',
          choices(
            compartments.map((bin) => ({ value: bin.id, label: label(line, bin) })),
            chosen.bin,
          ),
          (bin) => Object.assign(chosen, { bin, product: suggested(bin) || chosen.product }),
          look,
        )}
        ${selectField(
          'mtNewDotProduct',
          html`Sản phẩm <span class="badge text-bg-secondary">TCCS 102</span>`,
          choices(
            gradeChoices().map((grade) => ({ value: grade, label: productLabel(grade) })),
            chosen.product,
            '-- Chọn --',
          ),
          (product) => (chosen.product = product),
          look,
        )}
        <p class="form-text m-0">Dây chuyền + Ca tự gán (A4 chỉ 1 dây chuyền; ca theo lịch phân ca ngày ${day}).</p>`,
    save: { label: 'Tạo đợt', busy: 'Đang tạo…', run: () => createCampaign(line, day, chosen) },
  })
}

/** The first shift of the day; '' for none. */
async function shiftOf(line: string, day: string): Promise<string> {
  // A plan that cannot be read counts as an empty one, so the shifts of the line are asked next.
  // If they give none either, the first known shift serves.
  const planned = await productionShifts(line, day).catch(() => [])
  const begun = planned.length ? planned : await shiftsOfLine(line, day)
  return (begun?.[0] ?? knownShifts()[0])?.code ?? ''
}

/** False: it stays to be done. */
async function createCampaign(line: string, day: string, { bin, product }: { bin: string; product: string }) {
  // The product starts as '' when the compartment suggests no grade, so this can be reached
  // without touching a field.
  if (!bin || !product) {
    notify('Chọn ngăn + sản phẩm', 'warning')
    return false
  }
  // A campaign that is already open counts as done: nothing new is written, the user is told and
  // taken to the drying stage, and `true` ends the dialog.
  const going = (record: LineRecord) => {
    notify(`Ngăn "${campaignLabel(record)}" đang sản xuất — tiếp tục thêm thùng cho ngày ${day}`, 'info')
    showStage('say')
    return true
  }
  // Spares the transaction when this machine already knows of the open campaign.
  const known = campaignIn(line, bin)
  if (known) return going(known)
  const shift = await shiftOf(line, day)
  // The shift goes into the record and into its code, so without one nothing is created.
  if (!shift) {
    notify(`Chưa xếp lịch phân ca cho ngày ${day} — vào Quản Lý Ca xếp lịch trước.`, 'warning')
    return false
  }
  const ref = doc(db, BLENDING, bin)
  // Id and time are made outside the transaction: should its function run again after a conflict,
  // it writes the same record again, and `chooseTarget` can name the id afterwards.
  const id = newRecordId()
  const at = thisMoment().toISOString()
  try {
    // Two machines write the compartment, so that only one of them opens it.
    const found = await runTransaction(db, async (transaction) => {
      // Reading the compartment through the transaction ties the commit to it. If another machine
      // changes it in between, the function runs again and then meets the other's record in the
      // query below.
      const stored = (await transaction.get(ref)).data() as BlendingTank | undefined
      // The list in the dialog may be old by now. Throwing leaves both documents unwritten, and
      // the text reaches the user through the `catch`.
      if (!stored || stored.deletedAt || stored.status === 'done')
        throw new Error('ngăn này đã được đóng hoặc xóa trên máy khác.')
      // This query is not part of the transaction, so it cannot notice a rival by itself; the
      // status written to the compartment does that. It asks the server, as a cached answer could
      // lack a record made a moment ago.
      const { docs } = await getDocsFromServer(
        query(collection(db, LINE_RECORDS), where('storageCompartment', '==', bin)),
      )
      // The query filters by compartment alone; deleted and closed records and those of other
      // lines or groups are sorted out here.
      const open = docs
        .map((one) => ({ ...one.data(), id: one.id }) as LineRecord)
        .find((one) => !one.deletedAt && !one.nganClosed && one.productionLine === line && one.lineGroup === 'muTap')
      // A record handed back means that one was open and nothing was written; `undefined` further
      // down means that a new one was made.
      if (open) return open
      const row = compartmentRow({ ...stored, id: bin })
      const record: Partial<LineRecord> = {
        ...compartmentOf(bin, row.name, row),
        productionLine: line,
        date: day,
        shiftStartDate: day,
        taodongDate: day,
        shift,
        factory: modules.currentFactory ?? '',
        lineGroup: 'muTap',
        product,
        muongNumbers: [],
        linkedBatches: [],
        currentStage: 'say',
        status: 'processing',
        recordCode: LineRecordProcessor.generateRecordCode(line, shift, day),
        stageData: {},
        timeline: [{ action: 'record_created', stage: 'say', at, by: me.id || null }],
      }
      // This write is also what makes two machines collide. `saveRecord` gets the same
      // transaction, so that status and record belong to one commit.
      transaction.update(ref, { status: 'processing', updatedAt: at })
      await LineRecordProcessor.saveRecord(record, null, me.record, { transaction, id })
      return undefined
    })
    // Told in both cases, new or found. The news about compartments also drops the kept balances
    // in `compartment-balance`.
    changed('tanks')
    changed('compartments')
    if (found) return going(found)
    chooseTarget(line, id)
  } catch (error) {
    // `false` leaves the dialog with its choices, so the user can try again.
    console.error('[campaigns]', error)
    notify(`Lỗi tạo đợt: ${reasonOf(error)}`, 'error')
    return false
  }
  notify(`Đã tạo đợt · ${compartmentById(bin)?.name ?? ''} · ${productLabel(product)}`, 'success')
  showStage('say')
  return true
}
