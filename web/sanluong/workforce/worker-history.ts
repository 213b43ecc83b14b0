// A worker gets another code, or turns out to be there twice: the server moves everything that names the old code.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { ask, askReason, openDialog, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { COL } from '#records/garden'
import type { Weighing } from '#records/weighings'
import type { Worker } from '#records/workers'
import { loadMaster, loadPc } from '#sanluong/catalogs'
import { doiName, toName } from '#sanluong/core/names'
import { type WithId, WORKERS } from '#sanluong/page'
import { guardEdit } from '#sanluong/rights'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { addDays, dayOf, showDay, today } from '#utils/dates'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { callFunction } from '#utils/server/functions'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { unaccented } from '#utils/text'
import { workerKindChoices } from './add-worker'
import { workerKindOf, isWorkerKind } from './core/worker-codes'
import { mayEditWorkersOf } from './hr-access'
import { workerById } from './move-worker'
import { freeWorkerCode, ownFormerCode } from './new-codes'

/** Records that name a worker's code, by what they are. */
export type WorkerRecordCounts = Record<'weighings' | 'plans' | 'panels' | 'assignments' | 'others', number>

/**
 * One wording for counts made beforehand and for what the server says it moved, so that the person
 * can compare the two.
 */
const told = ({ weighings, plans, panels, assignments, others }: WorkerRecordCounts) =>
  `${showNumber(weighings)} phiếu cân, ${showNumber(plans)} dòng kế hoạch cạo, ${showNumber(panels)} phần cạo, ${showNumber(assignments)} dòng phân công, ${showNumber(others)} bản ghi khác`

export const countWorkerRecords = (code: string) => callFunction<WorkerRecordCounts>('workerRecords', { code })

/** The server changed records past this page. */
async function reload() {
  // Forgetting has to finish before the loading starts, or the catalogs could be filled again from
  // copies made before the change.
  await Promise.all([COL.workers, COL.phancao].map((name) => CatalogCache.forget(name)))
  await Promise.all([loadMaster(), loadPc()])
}

// ---- another code

export function openRecodeWorker(id: string) {
  // Does nothing for an unknown id. The team's right is checked before the archived state, and
  // both before anything is asked of the server.
  const worker = workerById(id)
  if (!worker) return
  if (!mayEditWorkersOf(worker.idphongban))
    return void showAlert('Bạn không có quyền đổi mã công nhân của đội này (ngoài phạm vi được cấp).')
  if (worker.la_archived) return void showAlert('Công nhân đã lưu trữ — không đổi mã.')
  const stored = worker.loai_cn?.toLowerCase()
  const old = worker.idnhanvien
  // The stored kind is preferred, then the one the code itself shows, then 'ns'. An empty code
  // means that there is nothing to save yet.
  const state = { kind: isWorkerKind(stored) ? stored : (workerKindOf(old) ?? 'ns'), code: '', counts: '' }
  // Number of the latest preview, by which an older one knows that it has been overtaken.
  let asked = 0

  // Finds the new code and counts the records for the chosen kind. It runs on opening and after
  // each change of kind, so several runs can be under way at once.
  async function onRecodePreview() {
    const mine = ++asked
    // Emptying the code disables the save button, so a code found for the previous kind cannot be
    // sent with the new one.
    Object.assign(state, { code: '', counts: 'Đang đếm…' })
    redraw()
    let next = { code: '', counts: '' }
    try {
      const { kind } = state
      // A code of this kind that the worker had before is preferred to a fresh one, so changing
      // back by mistake does not use up another. If the code or the count fails, the code stays
      // empty and saving stays disabled.
      const [code, counts] = await Promise.all([
        ownFormerCode(old, kind).then((former) => former ?? freeWorkerCode(kind)),
        countWorkerRecords(old),
      ])
      next = code
        ? { code, counts: `Sẽ chuyển sang mã mới: ${told(counts)}.` }
        : { code: '', counts: 'Không sinh được mã mới.' }
    } catch (error) {
      next.counts = `Chưa đếm được: ${reasonOf(error)}`
    }
    // If the kind is changed while run 1 waits, asked becomes 2 and the answer of run 1 is
    // dropped, whichever comes back first.
    if (mine !== asked) return
    Object.assign(state, next)
    redraw()
  }

  openDialog({
    id: 'recodeOv',
    title: '🔄 Đổi mã công nhân',
    guard: false,
    // A function, so that each redraw shows the current state of the preview.
    body: () =>
      html`<p>
          <b>${worker.ten_nhanvien}</b> · ${doiName(worker.idphongban) || '—'} / ${toName(worker.idbophan) || '—'}
        </p>
        ${selectField(
          'rc_loai',
          'Loại mới',
          choices(workerKindChoices(), state.kind),
          (value) => {
            state.kind = value
            void onRecodePreview()
          },
          { look: 'mb-3' },
        )}
        <dl class="k-facts">
          <dt>Mã cũ</dt>
          <dd>${old}</dd>
          <dt>Mã mới</dt>
          <dd><b id="rc_moi">${state.code || '…'}</b></dd>
        </dl>
        <p class="mb-0" id="rc_counts" role="status">${state.counts}</p>`,
    save: {
      label: '🔄 Đổi mã & chuyển lịch sử',
      busy: 'Đang chuyển…',
      disabled: () => !state.code,
      async run() {
        // Kept from before the waiting, so the message names the code that was sent. The catalogs
        // are reloaded first, and the page behind the message already knows the new code.
        const { code } = state
        const moved = await callFunction<WorkerRecordCounts>('recodeWorker', { id: worker.id, code, kind: state.kind })
        await reload()
        void showAlert(`✅ Đã đổi mã ${old} → ${code}.\nĐã chuyển ${told(moved)}.`)
      },
    },
  })
  void onRecodePreview()
}

// ---- twice in the register

export async function mergeWorkerStart(id: string) {
  // The id given is the record that will be dropped; the one to keep is looked for among workers
  // who are not archived and bear the same name without accents. With several, the person chooses
  // by code.
  const drop = workerById(id)
  if (!drop || !guardEdit()) return
  const name = unaccented(drop.ten_nhanvien)
  // The test for an empty name keeps nameless records from all matching each other.
  const found = WORKERS.filter(
    (one) => one.id !== id && !one.la_archived && name && unaccented(one.ten_nhanvien) === name,
  )
  if (!found.length) return showAlert(`Không tìm thấy công nhân khác trùng tên "${drop.ten_nhanvien ?? ''}" để gộp.`)
  const isNear = ({ idbophan }: Worker) => Number(!!idbophan && idbophan === drop.idbophan)
  // Whoever is in the same section as the dropped one comes first and becomes the suggestion. The
  // sort is stable, so the others keep their order; without a section on the dropped record
  // nothing moves.
  found.sort((one, other) => isNear(other) - isNear(one))
  let keep = found[0]!
  if (found.length > 1) {
    const line = (one: Worker) =>
      `• ${one.idnhanvien} — ${toName(one.idbophan)} / ${doiName(one.idphongban)} (vào ${showDay(one.ngay_vao_lam) || '?'})`
    const typed = await askReason('Gộp công nhân trùng', {
      text: `Có ${found.length} công nhân trùng tên. Nhập MÃ NV của bản GIỮ LẠI:\n${found.map(line).join('\n')}`,
      label: 'Mã NV giữ lại',
      value: keep.idnhanvien,
      yes: 'Tiếp tục',
      optional: true,
    })
    // Leaving the field empty stops the merge here without a message; a code outside the list is
    // refused by name.
    if (!typed) return
    const chosen = found.find(({ idnhanvien }) => idnhanvien === typed)
    if (!chosen) return showAlert(`Mã "${typed}" không nằm trong danh sách trùng tên.`)
    keep = chosen
  }
  // Candidates were told apart by document id, and two documents can carry the same code.
  if (keep.idnhanvien === drop.idnhanvien) return showAlert('Không thể gộp vào chính nó.')
  await mergeWorkersExec(keep, drop)
}

/** Days back in which two of one name are looked for at work. */
const DAYS_BACK = 60
/** What speaks for two people of one name: nothing takes their latex and pay apart again. */
async function differences(keep: Worker, drop: Worker): Promise<string[]> {
  // Returns a sentence for each doubt, or an empty list. It only informs: the person may still go
  // on with the merge.
  const both = [keep, drop]
  const [born, other] = both.map(({ ngay_sinh }) => dayOf(ngay_sinh))
  const codes = both.map(({ idnhanvien }) => idnhanvien)
  // Both codes go into one query, which is put to the server so that weighings not yet on this
  // device count too.
  const lately = [where('idnhanvien', 'in', codes), where('ngay', '>=', addDays(today(), -DAYS_BACK))]
  const { docs } = await getDocsFromServer(query(collection(db, COL.weighings), ...lately))
  // One set of days for each code, in the order keep, drop. Several weighings on one day count
  // once.
  const [days, others] = codes.map(
    (code) =>
      new Set(docs.map((one) => one.data() as Weighing).flatMap((one) => (one.idnhanvien === code ? one.ngay : []))),
  )
  // If one worked on the 1st, 2nd and 3rd and the other on the 2nd, 3rd and 5th, this is 2.
  const common = [...days!].filter((day) => others!.has(day)).length
  return [
    born && other && born !== other ? `Ngày sinh khác nhau: ${showDay(born)} và ${showDay(other)}.` : '',
    common ? `Trong ${DAYS_BACK} ngày gần đây cả hai cùng có phiếu cân ở ${common} ngày.` : '',
  ].filter(Boolean)
}

async function mergeWorkersExec(keep: WithId<Worker>, drop: WithId<Worker>) {
  try {
    // Both are read before the question is put. If one fails, the catch reports it and nothing is
    // merged.
    const [counts, doubts] = await Promise.all([countWorkerRecords(drop.idnhanvien), differences(keep, drop)])
    const sure = doubts.length
      ? `⚠ Có thể là HAI NGƯỜI KHÁC NHAU cùng tên. Gộp thì lương của người này tính cho người kia.\n${doubts.join('\n')}\n\n`
      : ''
    const yes = await ask({
      title: `Gộp ${drop.idnhanvien} vào ${keep.idnhanvien}?`,
      text: `${sure}Giữ lại: ${keep.idnhanvien} — ${keep.ten_nhanvien} (${toName(keep.idbophan) || '—'} / ${doiName(keep.idphongban) || '—'}).
Chuyển từ ${drop.idnhanvien}: ${told(counts)}.
Mã ${drop.idnhanvien} được đưa vào Thùng rác. Lịch sử đã gộp không tách lại được.`,
      yes: sure ? 'Vẫn gộp, đúng là một người' : 'Gộp công nhân',
      danger: true,
    })
    if (!yes) return
    // The server is given document ids here, while the counting above goes by code.
    const moved = await callFunction<WorkerRecordCounts>('mergeWorkers', { keep: keep.id, drop: drop.id })
    await reload()
    await showAlert(`✅ Đã gộp ${drop.idnhanvien} vào ${keep.idnhanvien}.\nĐã chuyển ${told(moved)}.`)
  } catch (error) {
    await showAlert(`Lỗi gộp công nhân: ${reasonOf(error)}`)
  }
}

publish({ openRecodeWorker, mergeWorkerStart })
