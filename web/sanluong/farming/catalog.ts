// What administrators do with the catalog of works: the proposal taken over, templates edited, plans made from them.
import { html } from 'lit-html'
import { openDialog, showAlert, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { type Progress, withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import {
  FARMING_PLANS,
  FARMING_TEMPLATE_FIELDS,
  FARMING_TEMPLATES,
  type FarmingPlan,
  type FarmingTemplate,
} from '#records/farming-calendar'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { currentLotKey } from '#sanluong/lots/lot-codes'
import { selectField, textField } from '#sanluong/minutes/form-parts'
import { loadLo, readNow } from '#sanluong/catalogs'
import { LOS, unreadCatalogs } from '#sanluong/page'
import { today, thisYear } from '#utils/dates'
import { db, doc, runTransaction } from '#utils/db'
import { faultOf } from '#utils/documents/declared'
import { readNumber, showNumber } from '#utils/numbers'
import { documentId } from '#utils/text'
import { calendarBase, farmingYear, loadFarmingYear, authorStamp, templateOf } from './calendar'
import { GARDEN_KINDS, GROUP_COLOURS, MINUTES_NAMES, PROPOSALS, TASK_TRIGGERS } from './constants'
import { readMonths, showMonths } from './core/months'
import { templateCode, gardenKind, mergeTasks, tasksOf } from './core/tasks'
import { merge, isEqual } from '#utils/together/merge'

// ---- plans from templates

/** Lots of one transaction. */
const BATCH_SIZE = 40

/** Plans with work on lots that have left the catalog: nobody can do it where the trees were felled. Past years stay as they were. */
function plansOfNoLot() {
  // Until the lot catalog has been read, a lot that is absent from LOS proves nothing, so no plan
  // counts as lotless.
  if (farmingYear.nam < thisYear() || unreadCatalogs.has('lo')) return []
  // Built from the code, or the id where there is none, exactly as sinhKeHoach builds its keys;
  // otherwise living lots would seem to have gone.
  const lots = new Set(LOS.map((lot) => lotKeyOf(lot.idvc_danhmuc_lo || lot.id)))
  // Plans that are already empty are skipped, so a second run does not take them up again.
  return farmingYear.plans.filter(({ loKey, viec }) => viec.length && !lots.has(currentLotKey(loKey)))
}

/**
 * Brings the plans of the loaded year in line with the templates. After the checks and the
 * question it lists in memory what each lot should have, then merges that list into the stored
 * plans, one transaction per batch. A batch that is done stays done when a later one fails.
 */
export async function sinhKeHoach() {
  // Fixed at the start, so that the reload, the question and the document names all speak of one
  // year, even if the page turns to another meanwhile.
  const { nam } = farmingYear
  if (!me.may('garden.manage')) return
  if (!LOS.length) return showAlert('Danh mục lô chưa tải xong — chờ rồi thử lại.')
  // What the templates say now, not what this page read this morning.
  if (!(await loadFarmingYear(nam))) return
  // With part of the templates absent, their tasks would look abandoned, and mergeTasks drops
  // abandoned tasks that nobody reported or postponed.
  if (farmingYear.problem)
    return showAlert(`Không tải đủ dữ liệu (${farmingYear.problem}) nên chưa sinh kế hoạch được.`)
  // An empty catalog gives no lot a fresh task, so the merge would empty the plans of all but
  // reported and postponed work.
  if (!farmingYear.templates.length) return showAlert('Danh mục việc đang trống — nạp bộ mẫu đề xuất trước.')
  if (plansOfNoLot().length) await readNow(loadLo) // others may have entered lots since this page was opened
  const question = `Sinh kế hoạch nông vụ ${nam} cho ${showNumber(LOS.length)} lô từ ${farmingYear.templates.length} việc của danh mục?\n\nViệc đội đã báo được giữ.`
  if (!(await showConfirm(question))) return
  // A lot whose code was corrected keeps its plan, and the work reported in it, under the former one.
  const planned = new Map(farmingYear.plans.map((plan) => [currentLotKey(plan.loKey), plan]))
  // One entry per plan to write: `head` holds the fields that identify the plan, `fresh` the tasks
  // that the templates give now.
  const work = LOS.flatMap((lot) => {
    const loCode = String(lot.idvc_danhmuc_lo || lot.id)
    const lotKey = lotKeyOf(loCode)
    const known = planned.get(lotKey)
    // A lot that has gone to another team, or was opened for tapping since, stays in a past year what it was then.
    const then = nam < thisYear() ? known : undefined
    // A plan's `vc` can stand in for `loaiVuon`, because gardenKind turns 'KD' and 'KTCB' into
    // themselves. Planting year and area still come from the lot as it is today.
    const garden = then ? { ...lot, loaiVuon: then.vc } : lot
    const fresh = farmingYear.templates.flatMap((template) => tasksOf(template, garden, nam))
    const { idphongban = '', idbophan = '' } = then ?? lot
    // The stored code and key win over the lot's present ones, because the document name is made
    // from the key: a new key would start a second plan beside the old one.
    const named = known ?? { loCode, loKey: lotKey }
    const head = { nam, loCode: named.loCode, loKey: named.loKey, idphongban, idbophan, vc: gardenKind(garden) }
    // A lot without fresh tasks is still listed if it has a plan, so that the merge can clear out
    // what no longer applies. Without a plan it would only get an empty document.
    return lotKey && (fresh.length || planned.has(lotKey)) ? [{ head, fresh }] : []
  })
  // With nothing fresh, mergeTasks leaves these plans only the tasks that a team has reported or
  // postponed.
  for (const { loCode, loKey, idphongban, idbophan, vc } of plansOfNoLot())
    work.push({ head: { nam, loCode, loKey, idphongban, idbophan, vc }, fresh: [] })
  // Kept outside `make`, so that the error message can tell how far the work came.
  const sum = { lots: 0, them: 0, bo: 0, giu: 0 }
  const make = async ({ say }: Progress) => {
    // With 95 entries the batches hold 40, 40 and 15, and the progress shown starts at 0, 40 and
    // 80.
    for (let at = 0; at < work.length; at += BATCH_SIZE) {
      say(`Đang sinh kế hoạch nông vụ ${nam}…`, at, work.length)
      const part = work.slice(at, at + BATCH_SIZE)
      // The callback may run again when a plan changes under it, so it only returns its counts;
      // they are added up after the commit.
      const done = await runTransaction(db, async (transaction) => {
        // Year and lot key name the document, so repeating the run meets the same plan instead of
        // adding another.
        const places = part.map(({ head }) => doc(db, FARMING_PLANS, `${nam}__${documentId(head.loKey, '_')}`))
        // Firestore wants all reads of a transaction before its first write.
        const stored = await Promise.all(places.map((place) => transaction.get(place)))
        return part.map(({ head, fresh }, row) => {
          const old = stored[row]!.data() as FarmingPlan | undefined
          // Merged with the plan as read here, not with the copy on the page, so a report that a
          // team saved in the meantime is kept.
          const result = mergeTasks(old?.viec ?? [], fresh, today())
          // gardenKind gives '' for a garden that gets no work; the plan then keeps its former
          // kind, and 'KD' is the last resort.
          const next = { ...head, vc: head.vc || old?.vc || 'KD', viec: result.viec }
          // The author stamp stays out of the comparison, so a plan that comes out the same is not
          // rewritten just to renew it.
          const stays = Object.entries(next).every(([name, value]) => isEqual(value, old?.[name as keyof FarmingPlan]))
          if (!stays) transaction.set(places[row]!, { ...next, ...authorStamp() })
          return result
        })
      })
      for (const { them, bo, giu } of done) {
        sum.lots++
        sum.them += them
        sum.bo += bo
        sum.giu += giu
      }
    }
  }
  try {
    await withProgress(`Đang sinh kế hoạch nông vụ ${nam}…`, make)
  } catch (error) {
    console.error(error)
    await showAlert(
      `Lỗi: ${reasonOf(error)}\n\nĐã xong ${sum.lots}/${work.length} lô. Bấm lại để làm tiếp, việc đã có không bị nhân đôi.`,
    )
    // Earlier batches may have been committed, so the page needs the stored plans after a failure
    // too.
    await loadFarmingYear(nam)
    return
  }
  await loadFarmingYear(nam)
  const kept = sum.giu ? `, giữ ${showNumber(sum.giu)} việc đã báo không còn trong danh mục` : ''
  showToast(
    `✅ Đã sinh kế hoạch ${nam} cho ${showNumber(sum.lots)} lô: thêm ${showNumber(sum.them)} việc, bỏ ${showNumber(sum.bo)} việc${kept}.`,
    'success',
  )
}

// ---- the proposal

export async function napMau() {
  if (!me.may('garden.manage')) return
  // templateCode falls back to the id, so a template stored without `ma` also counts as present.
  const known = new Set(farmingYear.templates.map(templateCode))
  const missing = PROPOSALS.filter(({ ma }) => !known.has(ma))
  if (!missing.length)
    return showAlert(`Danh mục đã có đủ ${PROPOSALS.length} việc của bộ đề xuất (không ghi đè việc đã sửa).`)
  if (
    !(await showConfirm(
      `Nạp ${missing.length} việc của bộ mẫu đề xuất (khung tháng Đông Nam Bộ)?\n\nViệc đã có trong danh mục KHÔNG bị ghi đè.`,
    ))
  )
    return
  let written = 0
  try {
    // The list on the page may be out of date. Each place is read again here, and a template that
    // someone added since is left alone, so `written` can be less than the number in the question.
    written = await runTransaction(db, async (transaction) => {
      const places = missing.map(({ ma }) => doc(db, FARMING_TEMPLATES, ma))
      const stored = await Promise.all(places.map((place) => transaction.get(place)))
      // Pairs each template with its place before filtering, since positions no longer match
      // afterwards.
      const open = missing.flatMap((one, at) => (stored[at]!.exists() ? [] : [{ one, place: places[at]! }]))
      for (const { one, place } of open) {
        // The id is the document's name, here equal to `ma`, and is not stored as a field.
        const { id: _id, ...record } = one
        transaction.set(place, { ...record, ...authorStamp() })
      }
      return open.length
    })
  } catch (error) {
    return showAlert(`Lỗi: ${reasonOf(error)}`)
  }
  await loadFarmingYear()
  calendarBase.xem('mau')
  showToast(`✅ Đã nạp ${written} việc. Bước tiếp: ⚙ Sinh kế hoạch ${farmingYear.nam}.`, 'success')
}

// ---- one template

type Form = Record<
  | 'ma'
  | 'ten'
  | 'nhom'
  | 'apDung'
  | 'tuoiTu'
  | 'tuoiDen'
  | 'thang'
  | 'lap'
  | 'dvt'
  | 'klTheo'
  | 'kichHoat'
  | 'suKien'
  | 'loaiBB'
  | 'bbBenh'
  | 'tieuChi'
  | 'canCu'
  | 'thuTu',
  string
> & { moc: boolean; an: boolean }

/**
 * Blank gives 0, which stands for "not given"; text that is no number, a fraction or a negative
 * number gives NaN.
 */
const whole = (text: string) => {
  const number = text.trim() ? readNumber(text) : 0
  return number !== null && Number.isInteger(number) && number >= 0 ? number : NaN
}

/**
 * Expects a form that refusalOf has passed. NaN is falsy, so an unreadable age would quietly
 * become null here, and an unreadable count 1.
 */
function templateIn(form: Form): Omit<FarmingTemplate, 'id'> & { ma: string } {
  const { dot, hangThang } = readMonths(form.thang)
  const { apDung, klTheo, kichHoat, loaiBB } = form
  return {
    ma: form.ma.trim(),
    ten: form.ten.trim(),
    nhom: form.nhom.trim(),
    apDung: apDung as FarmingTemplate['apDung'],
    tuoiTu: whole(form.tuoiTu) || null,
    tuoiDen: whole(form.tuoiDen) || null,
    capDo: form.moc ? 'moc' : 'lo',
    an: form.an,
    dot,
    hangThang,
    lap: whole(form.lap) || 1,
    dvt: form.dvt.trim(),
    klTheo,
    kichHoat,
    suKien: form.suKien.trim(),
    loaiBB,
    bbBenh: loaiBB === 'benh' ? form.bbBenh.trim() : '',
    tieuChi: form.tieuChi.trim(),
    canCu: form.canCu.trim(),
    thuTu: whole(form.thuTu) || 0,
  }
}

/**
 * Returns the first complaint, or '' when the form can be saved. The code is checked for new
 * templates only, because the dialog offers no field for it afterwards.
 */
function refusalOf(form: Form, isNew: boolean) {
  const { tuoiTu, tuoiDen, lap, thuTu } = form
  if (isNew && !form.ma.trim()) return 'Nhập mã việc, ví dụ cs_tia.'
  if (isNew && !/^\w+$/.test(form.ma.trim())) return 'Mã việc chỉ gồm chữ không dấu, số và gạch dưới.'
  if (!form.ten.trim()) return 'Nhập tên công việc.'
  if ([tuoiTu, tuoiDen, lap, thuTu].map(whole).some(Number.isNaN))
    return 'Tuổi, số lần và thứ tự phải là số nguyên ≥ 0.'
  // A blank upper age is 0 and sets no limit: 6 to 9 passes, 6 to blank passes, 9 to 6 is refused.
  if (whole(tuoiDen) && whole(tuoiTu) > whole(tuoiDen)) return 'Tuổi vườn: từ ≤ đến.'
  return faultOf(FARMING_TEMPLATE_FIELDS, 'lap', whole(lap))?.text ?? readMonths(form.thang).loi
}

const options = (all: Record<string, string>) => Object.entries(all).map(([value, label]) => ({ value, label }))

export async function suaMau(code = '') {
  if (!me.may('garden.manage')) return
  const first = code ? templateOf(code) : undefined
  const last = farmingYear.templates[farmingYear.templates.length - 1]
  // Empty values and 0 are shown as blank, which `whole` reads back as 0 and templateIn stores as
  // null for the ages.
  const number = (value: number | null | undefined) => (value ? String(value) : '')
  // Holds the values as typed; the fields write straight into it and nothing is checked before
  // saving. A new template is placed 10 behind the last one, so 170 leads to 180.
  const form: Form = {
    ma: first ? templateCode(first) : '',
    ten: first?.ten ?? '',
    nhom: first?.nhom ?? '',
    apDung: first?.apDung || 'TAT_CA',
    tuoiTu: number(first?.tuoiTu),
    tuoiDen: number(first?.tuoiDen),
    thang: first ? (first.hangThang ? '*' : showMonths(first)) : '',
    lap: number(first?.lap ?? 1),
    dvt: first?.dvt ?? '',
    klTheo: first ? (first.klTheo ?? '') : 'dt',
    kichHoat: first?.kichHoat || 'thang',
    suKien: first?.suKien ?? '',
    loaiBB: first?.loaiBB ?? '',
    bbBenh: first?.bbBenh ?? '',
    tieuChi: first?.tieuChi ?? '',
    canCu: first?.canCu ?? '',
    thuTu: number(first ? first.thuTu : (Number(last?.thuTu) || 0) + 10),
    moc: !!first?.capDo && first.capDo !== 'lo',
    an: !!first?.an,
  }
  // The record as the untouched form would save it. It must be taken before the fields change
  // `form`, and it passes through the same conversion as the edited one, so differences between
  // the two come from typing alone.
  const shownFirst = first && templateIn(form)
  type Text = Exclude<keyof Form, 'moc' | 'an'>
  const text = (key: Text, label: string, more: object = {}) =>
    textField({ id: `nvMau_${key}`, label, value: form[key], change: (typed) => (form[key] = typed), ...more })
  const select = (key: Text, label: string, all: Record<string, string>, none?: string) =>
    selectField(`nvMau_${key}`, label, [options(all), form[key], none], (chosen) => (form[key] = chosen))
  const tick = (key: 'moc' | 'an', label: string) =>
    html`<label class="col-12 col-sm-6"
      ><input
        class="form-check-input"
        type="checkbox"
        .checked=${form[key]}
        @change=${({ target }: Event) => (form[key] = (target as HTMLInputElement).checked)}
      />
      ${label}</label
    >`
  openDialog({
    title: first ? `✎ Sửa việc ${first.ten}` : '➕ Thêm việc vào danh mục',
    size: 'lg',
    // A function, since the fields depend on the form: the name of the disease is asked for only
    // while `loaiBB` is 'benh', and templateIn blanks it otherwise.
    body: () =>
      html`<div class="row g-2">
        ${text('ten', 'Tên công việc', { required: true, look: 'col-12 col-lg-8' })}
        ${first ? '' : text('ma', 'Mã việc', { required: true, hint: 'vd cs_tia' })}
        ${text('nhom', 'Nhóm', { suggested: Object.keys(GROUP_COLOURS) })}
        ${select('apDung', 'Áp dụng cho vườn', GARDEN_KINDS)}
        ${text('thang', 'Thời gian (tháng)', { required: true, hint: '3-4; 9-10 hoặc *' })}
        ${text('lap', 'Số lần mỗi đợt', { whole: true, look: 'col-6 col-lg-3' })}
        ${text('tuoiTu', 'Từ năm tuổi', { whole: true, look: 'col-6 col-lg-3' })}
        ${text('tuoiDen', 'Đến năm tuổi', { whole: true, look: 'col-6 col-lg-3' })}
        ${text('thuTu', 'Thứ tự', { whole: true, look: 'col-6 col-lg-3' })} ${text('dvt', 'Đơn vị tính')}
        ${select('klTheo', 'Khối lượng kế hoạch', { dt: 'Theo diện tích lô' }, 'Không có')}
        ${select('kichHoat', 'Kích hoạt', Object.fromEntries(Object.entries(TASK_TRIGGERS).map(([key, { i, n }]) => [key, `${i} ${n}`])))}
        ${text('suKien', 'Dấu hiệu, sự kiện')}
        ${select('loaiBB', 'Biên bản nghiệm thu', MINUTES_NAMES, 'Không cần, đội báo là xong')}
        ${form.loaiBB === 'benh' ? text('bbBenh', 'Tên bệnh trong biên bản') : ''}
        ${text('tieuChi', 'Tiêu chí nghiệm thu', { look: 'col-12' })} ${text('canCu', 'Căn cứ', { look: 'col-12' })}
        ${tick('moc', 'Chỉ là mốc tham khảo, không giao theo lô')} ${tick('an', 'Ẩn khỏi lịch')}
      </div>`,
    cancel: 'Huỷ',
    save: {
      label: 'Lưu',
      async run() {
        const refused = refusalOf(form, !first)
        if (refused) throw new Error(refused)
        const now = templateIn(form)
        // An existing template is written back under its document id, which need not equal its
        // code; a new one takes its code as id.
        const place = doc(db, FARMING_TEMPLATES, first?.id ?? now.ma)
        await runTransaction(db, async (transaction) => {
          const stored = await transaction.get(place)
          // Without this check, set() would replace the template that already has this code.
          if (!first && stored.exists()) throw new Error(`Mã việc ${now.ma} đã có trong danh mục.`)
          // Likewise, set() would bring back a template that was deleted while the dialog stood
          // open.
          if (first && !stored.exists()) throw new Error('Việc này không còn trong danh mục — bấm ↻.')
          const old = stored.data() as typeof now | undefined
          // The merge gets the record as opened, as typed and as stored now, which is what it
          // takes to tell this user's edits from those that others saved meanwhile.
          transaction.set(place, {
            ...(shownFirst && old ? merge({ shown: shownFirst, mine: now, stored: old }) : now),
            ...authorStamp(),
          })
        })
        // Loaded again before drawing, because the stored result of the merge can differ from what
        // was typed.
        await loadFarmingYear()
        redraw()
      },
    },
  })
}
