// Samples of a storage lot at the quality laboratory: sent from here under its numbers, its results taken into the lot.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { LATEX_SAMPLES, TESTS_LATEX } from '#records/laboratory'
import type { LatexSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { FAC, type LotResult, type StorageLot } from '#records/latex-workbook'
import { showRounded } from '#sanxuat/lytam/core/numbers'
import { formCell, textIn, valueIn, moModal, refuse } from '#sanxuat/lytam/cells'
import { lotIn } from '#sanxuat/lytam/fills'
import { saySaved } from '#sanxuat/lytam/parts'
import { type Means, meansOf, readings, takenOver } from '#sanxuat/lytam/quality-results'
import { tenLoai } from '#sanxuat/lytam/specification'
import { newCode } from '#utils/codes'
import { addToWorkbook, mayOrRefuse, loById, lotRef, signedInPerson, mayDo, TabLyTam } from '#sanxuat/lytam/workbook'
import { whenPageReturns } from '#utils/lists/coming-back'
import '#utils/documents/change-stamps' // the laboratory's devices read what is stamped
import {
  answered,
  collection,
  db,
  doc,
  FieldPath,
  getDocFromServer,
  getDocs,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  where,
  type Transaction,
} from '#utils/db'
import { today, showDay } from '#utils/dates'
import { changeEntry } from './bon-forms'

/**
 * One line of the section, put together from three places: the link in the lot, the laboratory's
 * own document and the readings on its test sheets.
 */
interface Sample {
  id: string
  pkn: string
  ngay: string
  /** The day of its test sheets. */
  prepDate: string
  loaiMau?: string | null
  status?: string
  removed: boolean
  means: Means
}
/**
 * The state of one lot's reading. ids tells for which samples and results it was made; if the
 * lot's own key differs, the entry is out of date.
 */
interface Kept {
  ids: string
  loading: boolean
  problem?: boolean
  samples: Sample[]
}
/**
 * By the id of the lot. It outlives each drawing, so going back to a lot shows its samples at
 * once.
 */
const kept = new Map<string, Kept>()

/** With the times of their results, which the laboratory may correct. */
function idsOf({ mauQLCL, kn }: StorageLot) {
  // With samples A and B, and a result taken from A that was changed at t1, the key is A,B,t1. A
  // new sample or a later change of that result gives another key and so a new reading. A lot
  // without samples gives an empty key, which the callers take as nothing to show. The prefix has
  // to match the id that nhanKQQLCL gives.
  const sent = Object.keys(mauQLCL ?? {})
  const results = Object.entries(kn ?? {}).filter(([id]) => sent.some((one) => id.startsWith(`kQLCL${one}`)))
  return [...sent, ...results.map(([, { suaLuc }]) => suaLuc)].join(',')
}

/** Reads the lot's samples and their results. What was shown stays until then. */
export async function readLotSamples(lot: StorageLot) {
  const ids = idsOf(lot)
  if (!ids) return
  // The samples of the last reading are carried over, so the table does not vanish while the new
  // one runs.
  const entry: Kept = { ids, loading: true, samples: kept.get(lot.id)?.samples ?? [] }
  // Must come before redraw. The drawing compares the keys, and without this entry it would start
  // another reading, which would draw again, and so on.
  kept.set(lot.id, entry)
  redraw()
  try {
    const links = Object.entries(lot.mauQLCL ?? {})
    // Read in one go; the answers come in the order of the links, so each is found by its position
    // below.
    const stored = await Promise.all(links.map(([id]) => getDocFromServer(doc(db, LATEX_SAMPLES, id))))
    // For the number the laboratory's document goes before the link, for the day of the sample the
    // link goes before the document. A sample whose document is missing still gets a line from its
    // link and counts as removed.
    const samples = links.map(([id, link], at) => {
      const sample = stored[at]!.data() as (LatexSample & { deletedAt?: unknown }) | undefined
      const ngay = link.ngay || sample?.sampleDate || ''
      return {
        id,
        pkn: String(sample?.batchPKN || link.pkn || ''),
        ngay,
        prepDate: sample?.prepDate || sample?.sampleDate || ngay,
        loaiMau: link.loaiMau,
        status: sample?.status,
        removed: !sample || !!sample.deletedAt,
      }
    })
    // Each day is asked for once, however many samples share it: three samples on two days need
    // two queries. Empty days are dropped.
    const days = [...new Set(samples.map(({ prepDate }) => prepDate).filter(Boolean))]
    const sheets = new Map(await Promise.all(days.map(async (day) => [day, await sheetsOf(day)] as const)))
    // The readings are picked from the sheets of the sample's day by its number. The newest
    // samples come first.
    entry.samples = samples
      .map((sample) => ({ ...sample, means: meansOf(sheets.get(sample.prepDate) ?? [], sample.pkn) }))
      .sort((a, b) => (a.ngay < b.ngay ? 1 : a.ngay > b.ngay ? -1 : 0))
  } catch (error) {
    console.warn('[LyTam] QLCL', error)
    // The samples carried over stay beside the failure message. The key stays too, so drawing does
    // not try again by itself; the person's retry or a return to the page does.
    entry.problem = true
  }
  // Outside the try, so that it is also reached after a failure. If a newer reading has replaced
  // this entry in the map, only the old object is changed here.
  entry.loading = false
  redraw()
}

// The laboratory measures for hours, while the lot stays open here.
whenPageReturns(() => {
  // Reads again even if the key is unchanged, because new measurements on the test sheets do not
  // show in it. Only the lot that is open in this tab is read.
  const lot = TabLyTam._buoc === 'bon' && loById(TabLyTam._loChon)
  if (lot) void readLotSamples(lot)
})

const sheetsOf = async (day: string) =>
  answered(await getDocs(query(collection(db, TESTS_LATEX), where('testDate', '==', day)))).docs.map(
    (one) => one.data() as TestSheet,
  )

// ---- the section of the lot view

const statuses: Record<string, string> = { pending: 'Chờ nhận', testing: 'Đang thử', completed: 'Đã có KQ' }

function line(lot: StorageLot, sample: Sample) {
  const { means, pkn, status = '' } = sample
  // A sample without a number never counts as taken over. A result that was edited loses its
  // number in changeEntry, so its sample can be taken over anew.
  const taken = Object.values(lot.kn ?? {}).some((result) => !!pkn && result.pkn === pkn)
  // Only null means not measured; a reading of 0 counts as one.
  const some = Object.values(means).some((value) => value !== null)
  return html`<tr>
    <td>${showDay(sample.ngay)}</td>
    <td class="fw-semibold">${pkn}</td>
    <td>${sample.loaiMau === 'xuat' ? 'Xuất hàng' : 'Sinh nhật'}</td>
    <td>${sample.removed ? 'Đã xoá bên QLCL' : (statuses[status] ?? status)}</td>
    ${readings.map(([key, , decimals]) => html`<td class="k-num">${showRounded(means[key], decimals)}</td>`)}
    <td>
      ${
        taken
          ? 'đã đưa vào lô'
          : some && mayDo('edit')
            ? html`<span data-write
                >${busyButton('Đưa vào KQ lô', () => nhanKQQLCL(lot.id, sample.id), { look: 'btn btn-link', busy: '…' })}</span
              >`
            : nothing
      }
    </td>
  </tr>`
}

export function lotSamples(lot: StorageLot) {
  const ids = idsOf(lot)
  if (!ids) return nothing
  // readLotSamples draws again before its first wait. Put off by a microtask, it starts only after
  // the present drawing is done and not in the middle of it.
  if (kept.get(lot.id)?.ids !== ids) void Promise.resolve().then(() => readLotSamples(lot))
  const { samples, loading, problem } = kept.get(lot.id) ?? { samples: [], loading: true }
  return html`<section class="card">
    <div class="card-header">
      <h3 class="h6 m-0">Mẫu gửi phòng QLCL (kết quả lấy từ app Chất lượng theo mã PKN)</h3>
    </div>
    ${loading && !samples.length ? skeleton('Đang tải kết quả QLCL…') : nothing}
    ${
      problem
        ? html`<div class="card-body">
            ${failure('Không tải được kết quả của phòng QLCL.', 'Kiểm tra mạng rồi thử lại.', () => void readLotSamples(lot))}
          </div>`
        : nothing
    }
    ${
      samples.length
        ? html`<div class="k-scroll">
            <table class="table table-hover k-table">
              <thead>
                <tr>
                  <th>Ngày gửi</th>
                  <th>Mã PKN</th>
                  <th>Loại mẫu</th>
                  <th>Trạng thái</th>
                  ${readings.map(([, label]) => html`<th class="k-num">${label}</th>`)}
                  <th></th>
                </tr>
              </thead>
              <tbody>
                ${samples.map((sample) => line(lot, sample))}
              </tbody>
            </table>
          </div>`
        : nothing
    }
  </section>`
}

/** Takes a sample's results over as a test result of the lot. */
async function nhanKQQLCL(lotId: string, sampleId: string) {
  if (!mayOrRefuse('edit', 'bon')) return
  const sample = kept.get(lotId)?.samples.find(({ id }) => id === sampleId)
  if (!sample) return
  const { pkn, means, prepDate, ngay, loaiMau, status } = sample
  // The nulls for the certificate and Mg stand before the readings, so a value from takenOver
  // would win over them. The fields after it are fixed for each result of the laboratory.
  const result: LotResult = {
    ngay: prepDate || ngay,
    loaiMau: (loaiMau || 'sinhnhat') as LotResult['loaiMau'],
    pkn,
    nguon: 'QLCL',
    soCC: null,
    mg: null,
    ...takenOver(means),
    nguoiTest: 'Phòng QLCL',
    ghiChu: `Từ app Chất lượng, mã ${pkn}${status === 'completed' ? '' : ' (chưa đủ chỉ tiêu lúc lấy)'}`,
  }
  try {
    // Once, also after two presses; a result that the factory has changed since stays beside it.
    const own = `kQLCL${sampleId}`
    // The first take gets an id made from the sample. A second press before the lot has been
    // refreshed uses the same id, and changeEntry finds it stored and writes nothing. If the lot
    // at hand already has that entry, a fresh id puts the new result beside it.
    const id = loById(lotId)?.kn?.[own] ? newCode('k') : own
    const sent = await changeEntry({ lot: lotId, map: 'kn', id, row: result }, `Kết quả ${pkn} vào lô`)
    saySaved(!!sent, `Đã đưa KQ ${pkn} vào kết quả kiểm nghiệm lô (Mg do nhà máy bổ sung nếu cần)`)
  } catch (error) {
    console.error('[LyTam]', error)
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

// ---- a new sample

function moMauQLCL(id: string) {
  const lot = loById(id)
  if (!lot || !mayOrRefuse('create', 'bon')) return
  // While the lot is still being filled, the sample is proposed as a birthday sample, otherwise as
  // one for export. The person can choose the other.
  const body = () => [
    formCell('qm_ngay', 'Ngày lấy mẫu', today(), { type: 'date' }),
    formCell('qm_loai', 'Loại mẫu', lot.status === 'nap' ? 'sinhnhat' : 'xuat', {
      type: 'select',
      options: [
        ['sinhnhat', 'Sinh nhật'],
        ['xuat', 'Xuất hàng'],
      ],
    }),
    html`<div class="col-12">
      <label class="form-check"
        ><input class="form-check-input" type="checkbox" id="qm_nhot" /> Kiểm thêm độ nhớt</label
      >
    </div>`,
    formCell('qm_ghi', 'Ghi chú cho phòng QLCL', '', { wide: true }),
    html`<p class="col-12 m-0 text-secondary">
      Phòng QLCL kiểm TSC, DRC, NH₃, MST, VFA, KOH, pH. Mã mẫu được cấp khi gửi.
    </p>`,
  ]
  moModal(`Gửi mẫu lô ${lot.code} (bồn ${lot.bon}) sang phòng QLCL`, body, {
    save: () => saveLabSample(id),
    saveLabel: 'Gửi mẫu',
    failed: 'Lỗi gửi mẫu: ',
  })
}

/** The highest running number of the day's samples, and of results whose sample is gone. */
async function lastNumber(prefix: string, day: string) {
  // The sign ~ sorts after all digits, so this range takes in each number that begins with the
  // prefix and goes on with digits.
  const named = [where('batchPKN', '>=', prefix), where('batchPKN', '<', `${prefix}~`)]
  const [samples, sheets] = await Promise.all([
    getDocsFromServer(query(collection(db, LATEX_SAMPLES), ...named)),
    getDocsFromServer(query(collection(db, TESTS_LATEX), where('testDate', '==', day))),
  ])
  // Rows of the test sheets count as well, because a number may stand there although its sample no
  // longer exists. A sheet without rows adds nothing.
  const numbers = [
    ...samples.docs.map((one) => String(one.data().batchPKN)),
    ...sheets.docs.flatMap((one) => ((one.data() as TestSheet).rows ?? []).map(({ lot }) => String(lot))),
  ]
  // From prefix plus 012 comes 12; a number with another prefix gives 0. An ending that is no
  // number gives NaN, which the filter below drops, as Math.max would otherwise answer NaN.
  const running = numbers.map((number) =>
    number.startsWith(prefix) ? Number.parseInt(number.slice(prefix.length)) : 0,
  )
  // Without any number of that day the answer is 0, so the first sample gets 001.
  return Math.max(0, ...running.filter((number) => number > 0))
}

interface NewSample {
  ngay: string
  loaiMau: 'xuat' | 'sinhnhat'
  viscosity: boolean
  note: string | null
}

async function saveLabSample(id: string) {
  const ngay = valueIn('qm_ngay')
  if (!loById(id) || !ngay) return refuse('Chọn ngày lấy mẫu')
  // The success message stands after this wait, so it appears only once the sample has its number.
  // If sending fails, the error passes on to the form.
  const pkn = await sendSample(id, {
    ngay,
    loaiMau: valueIn('qm_loai') === 'xuat' ? 'xuat' : 'sinhnhat',
    viscosity: (document.getElementById('qm_nhot') as HTMLInputElement).checked,
    note: textIn('qm_ghi'),
  })
  showToast(`Đã gửi mẫu ${pkn} sang phòng QLCL`, 'success')
  return true
}

/** Answers the number that the sample got. It is the document's id as well, so that nobody else gets it. */
export async function sendSample(id: string, sample: NewSample, again = true): Promise<string> {
  const { ngay, loaiMau } = sample
  // A day written yyyy-mm-dd becomes LTXyymmdd-, so the numbers start anew each day.
  const prefix = `LTX${ngay.slice(2).replaceAll('-', '')}-`
  // Asked before the transaction, since a transaction in the browser reads single documents and
  // cannot run queries. The number is therefore only a starting point, and the loop below makes
  // sure of it.
  const last = await lastNumber(prefix, ngay)
  const work = async (transaction: Transaction) => {
    const lot = await lotIn(transaction, id)
    // Set inside the work, because the transaction may be run several times and each run has to
    // count from the same start.
    let running = last
    let pkn
    let ref
    do {
      // After 7 comes 008. The padding only fills up to three places, so 1000 simply gets longer.
      // The loop goes on while a document with that number exists.
      pkn = prefix + String(++running).padStart(3, '0')
      ref = doc(db, LATEX_SAMPLES, pkn)
    } while ((await transaction.get(ref)).exists())
    // All reading is done by now, as a Firestore transaction demands before its first write. The
    // sample and the link in the lot are stored together or not at all, and the new link changes
    // the key of idsOf, so the section reads again.
    transaction.set(ref, recordOf(lot, pkn, sample))
    transaction.update(lotRef(id), new FieldPath('mauQLCL', pkn), { pkn, ngay, loaiMau })
    return pkn
  }
  try {
    return await runTransaction(db, work, { entered: { sampleOf: id, ...sample } })
  } catch (error) {
    // The laboratory has used the number meanwhile: the server gives it to nobody else.
    const denied = (error as { code?: string }).code === 'permission-denied'
    // Tried once more only if the refusal fits the case, that is, if the highest number has grown
    // since. The second try gets false and cannot start a third. Every other error goes on to the
    // caller.
    if (again && denied && (await lastNumber(prefix, ngay)) > last) return sendSample(id, sample, false)
    throw error
  }
}

function recordOf(lot: StorageLot, batchPKN: string, { ngay, loaiMau, viscosity, note }: NewSample) {
  const { uid, ten } = signedInPerson()
  // Turns each name into a field such as chkTSC set to true. Viscosity is not in the list because
  // the person decides on it for each sample.
  const asked = ['TSC', 'DRC', 'NH3', 'MST', 'VFA', 'KOH', 'PH'].map((test) => [`chk${test}`, true] as const)
  const why = loaiMau === 'xuat' ? 'Mẫu kiểm tra xuất hàng' : 'Mẫu sinh nhật'
  // Both days start as the day of sampling. readLotSamples later looks for test sheets under
  // prepDate, so the readings are found by whatever day stands there then. The lot's id leads back
  // from the sample to the lot.
  return {
    sampleDate: ngay,
    prepDate: ngay,
    batchNM: lot.code,
    batchPKN,
    grade: tenLoai(lot.loai),
    storage: `Bồn ${lot.bon} – Ve Zev I2`,
    preparer: ten,
    type: 'Latex',
    ...Object.fromEntries(asked),
    chkViscosity: viscosity,
    note: `${why} — gửi từ app Sản xuất (Ly Tâm)${note ? ` · ${note}` : ''}`,
    status: 'pending',
    result: null,
    nguon: 'lytam',
    factory: FAC,
    lyTamLoId: lot.id,
    lyTamLoaiMau: loaiMau,
    createdAt: serverTimestamp(),
    updatedAt: serverTimestamp(),
    createdBy: uid,
    updatedBy: uid,
  }
}

// lotView draws the section through _veQLCL, and its button for a new sample asks for moMauQLCL by
// name, so these names have to stay the same on both sides.
addToWorkbook({ _veQLCL: lotSamples, _taiQLCL: readLotSamples, nhanKQQLCL, moMauQLCL, _luuMauQLCL: saveLabSample })
