// Froth and tank bottoms of a line group: batches add to them and take back, and an SVR 5 batch is made of them.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { redraw, show } from '#components/screens'
import { COAGULUM_STORAGE, type CoagulumStorage, coagulumStorageId } from '#records/coagulum-storage'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { SxPerm } from '#sanxuat/perm'
import { timelineEntry } from '#sanxuat/timeline'
import { fieldAmount } from '#sanxuat/processing/form-state'
import { processing, workspace } from '#sanxuat/processing/processing-state'
import { collection, db, doc, getDoc, runTransaction, serverTimestamp } from '#utils/db'
import { showDay, thisMoment, today } from '#utils/dates'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { accumulate, type Person } from './froth'
import { loadBatches } from './batch-list'
import { onChanged } from '#utils/news'

const BOX = 'coagAccumulationCard'
/** Kilograms that fill a trough. */
const TROUGH_KG = 3700

/** For a batch that is deleted: its froth with a minus. A failure is only logged. */
export async function accumulateNow(factory: string, lineGroup: string, kg: number, user?: Person) {
  try {
    // accumulate is awaited first and hands over a function; the last pair of brackets calls it,
    // still inside the same transaction.
    await runTransaction(db, async (transaction) => (await accumulate(transaction, factory, lineGroup, kg, user))())
  } catch (error) {
    console.error('[coagulum storage]', error)
  }
}

// ---- the card

let stored: (CoagulumStorage & { id: string }) | null = null

/**
 * An empty line group falls through just as a missing one does, so there is always a group to look
 * under, in the end muNuoc.
 */
const lineGroupAtWork = () => workspace()?.lineGroup || processing.workspace || 'muNuoc'

/**
 * Without a factory there is no id; loadCoagAccumulation then reads nothing and leaves the card
 * empty.
 */
const idHere = () => (modules.currentFactory ? coagulumStorageId(modules.currentFactory, lineGroupAtWork()) : '')
/** Not that of the factory or line group that was chosen before, while the next one is being read. */
const storedHere = () => (stored?.id === idHere() ? stored : null)

/**
 * Ends with null for a missing document as well as for a failed read, so the card goes away rather
 * than keep showing an old total. A failure only reaches the console.
 */
export async function loadCoagAccumulation() {
  const id = idHere()
  let found: typeof stored = null
  try {
    const data = id ? (await getDoc(doc(db, COAGULUM_STORAGE, id))).data() : undefined
    if (data) found = { ...(data as CoagulumStorage), id }
  } catch (error) {
    console.warn('[coagulum storage]', error)
  }
  // Meanwhile another factory may have been chosen.
  if (id && id !== idHere()) return
  stored = found
  redraw()
}

function view() {
  const shown = storedHere()
  // Put as a negation so that a missing total or NaN hides the card just as zero does.
  if (!shown || !(shown.totalKl > 0)) return nothing
  const { totalKl, status, lineGroup, updatedAt } = shown
  // An empty or zero field gives way to TROUGH_KG, which also keeps the division below from
  // dividing by zero.
  const target = fieldAmount('paramKLMoiMuong') || TROUGH_KG
  // 2,000 kg of 3,700 make 54 %; 4,000 would make 108 and are cut to 100, so that the bar does not
  // outgrow its frame.
  const percent = Math.min(100, Math.round((totalKl / target) * 100))
  // A stored status of day counts as full whatever the weight, so the badge can say full beside a
  // bar at 54 %.
  const full = status === 'day' || totalKl >= target
  // The button comes from 80 % of the target on, 2,960 kg of 3,700, so it can be there before the
  // badge says full.
  return html`<div class="card mb-3">
    <div class="card-body k-bar align-items-center py-2">
      <span class="flex-fill" style="flex-basis:16rem">
        <b>🫧 Mương tích lũy mủ bọt / đáy hồ</b>
        <span class=${full ? 'k-st bad' : 'k-st warn'} id="coagAccumStatus">${full ? 'Đầy' : 'Đang tích lũy'}</span>
        <small class="d-block text-secondary" id="coagAccumHint"
          >Khu vực: ${workspace()?.name ?? lineGroup} · Cập nhật: ${showDay(updatedAt) || '—'}</small
        >
      </span>
      <span class="progress flex-fill" style="flex-basis:10rem" role="presentation">
        <span class="progress-bar" id="coagAccumBar" style="width:${percent}%"></span>
      </span>
      <b id="coagAccumText">${showNumber(totalKl)} / ${showNumber(target)} kg</b>
      ${
        totalKl >= target * 0.8 && SxPerm.can('mes', 'create', 'xulymu')
          ? html`<span data-write
              >${busyButton('Tạo lô SVR 5', createSVR5FromAccum, {
                id: 'btnCreateSVR5',
                look: 'btn btn-outline-secondary',
                busy: 'Đang tạo…',
              })}</span
            >`
          : nothing
      }
    </div>
  </div>`
}

/** A batch of all that has gathered by then; both are written, or neither. */
export async function createSVR5FromAccum() {
  const shown = storedHere()
  // Asked here too, although the card hides the button without this right: the function is
  // published and can be called without the card.
  if (!shown || !SxPerm.guard('mes', 'create', 'xulymu')) return
  // Held from before the question: if another line group is chosen while the dialog is open, the
  // batch is still made of the store that was asked about.
  const { id, factory, totalKl } = shown
  if (!(await showConfirm(`Tạo hồ SVR 5 từ mương tích lũy (${showNumber(totalKl)} kg)?`))) return
  const day = today()
  const by = me.id || null
  try {
    await runTransaction(db, async (transaction) => {
      const ref = doc(db, COAGULUM_STORAGE, id)
      // Read anew, since the figure in the dialog may be old: asked about 3,000 kg with 3,200
      // there by now, the batch weighs 3,200.
      const now = (await transaction.get(ref)).data() as CoagulumStorage | undefined
      // Throwing gives up the transaction, so no batch is written; the text reaches the user
      // through the catch below.
      if (!now || now.totalKl <= 0) throw new Error('Mương tích lũy đã được dùng trên máy khác.')
      transaction.set(doc(collection(db, PRODUCTION_BATCHES)), {
        batchNo: `BDH-${factory}-${day.replaceAll('-', '')}-1`,
        date: day,
        product: 'SVR5',
        processStage: 'xulymu',
        inputWeight: now.totalKl,
        outputWeight: 0,
        status: 'active',
        notes: 'Từ mương tích lũy mủ bọt/đáy hồ',
        factory,
        lineGroup: now.lineGroup ?? '',
        sourceCoagAccumId: id,
        timeline: [timelineEntry('batch_created', 'xulymu')],
        createdAt: serverTimestamp(),
        updatedAt: serverTimestamp(),
        createdBy: by,
        updatedBy: by,
      })
      // Emptied in the same transaction that writes the batch, or the same froth could go into a
      // second one.
      transaction.update(ref, { totalKl: 0, status: 'tich_luy', updatedAt: thisMoment().toISOString(), updatedBy: by })
    })
  } catch (error) {
    console.error('[coagulum storage]', error)
    notify(`Lỗi tạo hồ: ${(error as Error).message}`, 'error')
    return void loadCoagAccumulation()
  }
  notify('Tạo hồ SVR 5 thành công!', 'success')
  stored = null
  redraw()
  await loadBatches()
}

onChanged('froth', loadCoagAccumulation)

export const showAccumulation = () => show(BOX, view)

publish({ loadCoagAccumulation, renderCoagAccumCard: redraw, createSVR5FromAccum })
declare module '#utils/modules' {
  interface Modules {
    /** What froth and tank bottoms have gathered. */
    loadCoagAccumulation: typeof loadCoagAccumulation
  }
}
