// Backups of samples, results and their history: written to a file, and read back by administrators.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { failure, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { SAMPLES, SAMPLING_TRACKING, TESTS_SVR } from '#records/laboratory'
import { loadSamples, sampleList } from '#chatluong/samples/samples'
import { loadSampTracking, trackingList } from '#chatluong/sampling/sampling-plan'
import { loadTestsSVR, sheetLists } from '#chatluong/sheets/sheets'
import { BATCH_SIZE } from '#utils/documents/batches'
import { softDeleteBatch } from '#chatluong/trash/trash'
import { showDayTime, thisMoment, today } from '#utils/dates'
import { db, doc, type FirestoreError, runTransaction } from '#utils/db'
import { isUnsentId } from '#utils/lists/device-list'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { saveFile } from '#utils/papers/save-file'
import { type Backup, type BackupList, backupLists, hasPlace, readBackup } from './backup-file'

const listLabels: Record<BackupList, string> = {
  samples: 'mẫu soạn',
  testsSVR: 'phiếu kết quả',
  sampTracking: 'dòng theo dõi lấy mẫu',
}

/**
 * Ties each list name of the file to its collection, the list the page holds and the function that
 * reads it. The rows are only as recent as the last load, so whoever compares or writes calls
 * `readAll` first.
 */
const stores = {
  samples: { name: SAMPLES, list: sampleList, load: loadSamples },
  testsSVR: { name: TESTS_SVR, list: sheetLists.SVR, load: loadTestsSVR },
  sampTracking: { name: SAMPLING_TRACKING, list: trackingList, load: loadSampTracking },
} as const

/** As the server has them: a list that could not be read is none to write down, or to compare with. */
async function readAll() {
  // One list with a problem, or one that is not fresh, refuses all three, so that no backup is
  // written with a part silently absent.
  await Promise.all(backupLists.map((name) => stores[name].load()))
  if (backupLists.some((name) => stores[name].list.problem || !stores[name].list.fresh))
    throw new Error('Chưa đọc được đủ số liệu từ máy chủ. Kiểm tra mạng rồi thử lại.')
}

async function downloadBackup(purpose = 'Sao lưu trên trang Kiểm nghiệm') {
  await readAll()
  // Records that were never sent have no id of the store; `hasPlace` would drop them at restoring
  // anyway.
  const records = (name: BackupList) => stores[name].list.rows.filter(({ id }) => !isUnsentId(id))
  // The keys are the list names themselves, the same that `readBackup` looks for.
  const lists = Object.fromEntries(backupLists.map((name) => [name, records(name)]))
  const text = JSON.stringify({ _meta: { createdAt: thisMoment().toISOString(), purpose }, ...lists })
  saveFile(`Sao_luu_kiem_nghiem_${today()}.json`, text, 'application/json')
  showToast(`Đã sao lưu ${backupLists.reduce((sum, name) => sum + lists[name]!.length, 0)} bản ghi`, 'success')
}

// ---- reading back

let chosenBackup: (Backup & { _fileName: string; _fileSize: number }) | null = null

async function readChosenFile({ target }: Event) {
  const input = target as HTMLInputElement
  const file = input.files?.[0]
  if (!file) return
  // The reading starts before the input is emptied. Emptying it lets the same file be chosen
  // again, since a browser reports no change for an unchanged choice. The promise is awaited
  // inside the try, so a failed reading is caught there too.
  const text = file.text()
  input.value = ''
  try {
    chosenBackup = { ...readBackup(await text), _fileName: file.name, _fileSize: file.size }
  } catch (error) {
    // Forgets the file chosen before, or `_openRestoreModal` would go on offering it after this
    // failure.
    chosenBackup = null
    // A browser reports an unreadable file as a DOMException; what JSON.parse and `readBackup`
    // throw says what is wrong with the content, so that message is shown.
    const unread = error instanceof DOMException
    showToast(unread ? 'Không đọc được file' : `File backup không hợp lệ: ${(error as Error).message}`, 'error')
    return
  }
  openRestoreDialog()
}

/** Records of the present list that a backup does not have. */
const missingIn = (backup: readonly { id: string }[], current: readonly { id: string }[]) => {
  // With a in the backup and a and new in the present list, new is what remains. Unsent records
  // are passed over, as the store has nothing to delete for them.
  const kept = new Set(backup.map(({ id }) => id))
  return current.filter(({ id }) => !kept.has(id) && !isUnsentId(id))
}

/**
 * Writes the records of a backup whole; with `hardDelete` those of the present list that it does not have go into the
 * trash. What fails is counted, and the rest goes on.
 */
export async function restoreCollection(
  name: string,
  backup: readonly { id: string }[],
  hardDelete: boolean,
  current: readonly { id: string }[],
  progress?: (done: number) => void,
) {
  const count = { written: 0, deleted: 0, failed: 0 }
  /** One that the server refuses, of a published lot for instance, holds up no other; so many long ones go in parts. */
  async function attempt<One>(
    some: readonly One[],
    kind: 'written' | 'deleted',
    work: (some: readonly One[]) => Promise<unknown>,
  ) {
    try {
      // Counted only once the work has resolved. A transaction is written whole or not at all, so
      // for writing the full length is right.
      await work(some)
      count[kind] += some.length
    } catch (error) {
      // Only refusals that may be due to single records are worth splitting. Another error, such
      // as a lost connection, would meet the halves as well, so the whole part counts as failed.
      if (some.length > 1 && /permission-denied|invalid-argument/.test((error as FirestoreError).code)) {
        // Of five records with the second refused, three and two are tried; the three split into
        // two and one, the two into one and one. In the end four are written and one has failed.
        // Rounding up keeps the first half from being empty.
        const half = Math.ceil(some.length / 2)
        await attempt(some.slice(0, half), kind, work)
        return attempt(some.slice(half), kind, work)
      }
      // Not thrown on, so the next batch still gets its turn.
      console.error(`[khôi phục] ${name}:`, error)
      count.failed += some.length
    }
  }
  async function inTurn<One>(
    items: readonly One[],
    ...how: [kind: 'written' | 'deleted', work: (some: readonly One[]) => Promise<unknown>]
  ) {
    for (let at = 0; at < items.length; at += BATCH_SIZE) {
      await attempt(items.slice(at, at + BATCH_SIZE), ...how)
      // Tells how many were tried, failed ones included; the minimum keeps a short last batch from
      // overshooting the total.
      progress?.(Math.min(at + BATCH_SIZE, items.length))
    }
  }
  // Entries without a usable id are left out here and appear in none of the counts.
  const records = backup.filter(hasPlace)
  // A sheet may have more rows now than it had then.
  const trimReason = name === TESTS_SVR ? { trimReason: `restore-${Date.now()}` } : undefined
  await inTurn(records, 'written', (some) =>
    // Fails without a network, where a batch would wait.
    runTransaction(db, async (transaction) => {
      // A set without merging replaces the document, so fields added since the backup disappear.
      // The id is the document's key and is not stored as a field. Spreading an undefined
      // `trimReason` adds nothing, so the other collections get no such field.
      for (const { id, ...fields } of some) transaction.set(doc(db, name, id), { ...fields, ...trimReason })
    }),
  )
  // Compared with every record that has a place, not just those written: one that the server
  // refused is still in the file and must not go into the trash.
  const gone = hardDelete ? missingIn(records, current).map(({ id }) => id) : []
  await inTurn(gone, 'deleted', (some) => softDeleteBatch(name, some, { label: 'Không có trong bản sao lưu' }))
  return count
}

/**
 * Five in the file against three now gives (+2), three against five gives (-2) with the number's
 * own sign, and equal counts show nothing.
 */
const difference = (by: number) =>
  by > 0
    ? html`<span class="text-success">(+${by})</span>`
    : by < 0
      ? html`<span class="text-danger">(${by})</span>`
      : ''

function openRestoreDialog() {
  // Held for as long as the dialog is open, so choosing another file does not change what this
  // dialog restores.
  const backup = chosenBackup
  if (!backup) return
  const { _meta: meta, _fileName, _fileSize } = backup
  let hardDelete = false
  let progress = ''
  // What the page has read so far is not what the store holds.
  let whole = false
  let problem = ''
  // Runs at opening and again from the retry button of the failure notice. `whole` turns true only
  // when all the lists were read, and until then restoring stays disabled.
  const read = () => {
    problem = ''
    readAll()
      .then(() => (whole = true))
      .catch((error: unknown) => (problem = reasonOf(error)))
      .finally(redraw)
  }
  // Not awaited: the dialog opens at once and shows … for the present counts until the lists are
  // there.
  read()
  const compared = (name: BackupList) => {
    if (!whole)
      return html`<tr>
        <td>${name}</td>
        <td class="k-num">…</td>
        <td class="k-num">${backup[name].length}</td>
        <td></td>
      </tr>`
    const [now, then] = [stores[name].list.rows.length, backup[name].length]
    return html`<tr>
      <td>${name}</td>
      <td class="k-num">${now}</td>
      <td class="k-num">${then}</td>
      <td class="k-num">${difference(then - now)}</td>
    </tr>`
  }
  // A list that the file does not have stays as it is.
  const given = () => backupLists.filter((name) => backup[name].some(hasPlace))
  // Goes through the lists in `given` alone, so a file without sheets never proposes to throw all
  // sheets away.
  const missing = () =>
    given().flatMap((name) => {
      // Filters as `restoreCollection` does, so that the number announced is reckoned in the same
      // way as what is then deleted.
      const { length } = missingIn(backup[name].filter(hasPlace), stores[name].list.rows)
      return length ? `${length} ${listLabels[name]}` : []
    })
  openDialog({
    id: 'restoreQualityModal',
    title: 'Khôi phục từ bản sao lưu',
    // Built anew on each drawing from the variables above, which is why whatever changes them has
    // to call `redraw`.
    body: ({ saving }) =>
      html`<div id="restoreFileMeta" class="mb-3">
          <div><b>File:</b> ${_fileName} (${showNumber(_fileSize / 1024, 1)} KB)</div>
          ${meta?.createdAt ? html`<div><b>Backup tạo lúc:</b> ${showDayTime(meta.createdAt)}</div>` : nothing}
          ${meta?.purpose ? html`<div><b>Mục đích:</b> ${meta.purpose}</div>` : nothing}
        </div>
        <div id="restoreDiffPreview">
          <b>So sánh số record:</b>
          <table class="table k-table">
            <thead>
              <tr>
                <th>Collection</th>
                <th class="k-num">Hiện tại</th>
                <th class="k-num">Trong backup</th>
                <th class="k-num">Δ</th>
              </tr>
            </thead>
            <tbody>
              ${backupLists.map(compared)}
            </tbody>
          </table>
        </div>
        ${problem && failure('Chưa đọc được số liệu hiện tại.', problem, read)}
        <div class="alert alert-warning py-2 mt-3">
          <div>Bản ghi trong file thay bản ghi hiện tại, kể cả những gì đã sửa sau khi sao lưu.</div>
          ${busyButton('💾 Sao lưu dữ liệu hiện tại trước', () => downloadBackup('Trước khi khôi phục'), {
            look: 'btn btn-outline-secondary btn-sm mt-1',
            busy: 'Đang sao lưu…',
            disabled: saving,
          })}
        </div>
        <label class="form-check">
          <input
            class="form-check-input"
            type="checkbox"
            ?disabled=${saving}
            @change=${({ target }: Event) => {
              hardDelete = (target as HTMLInputElement).checked
              redraw()
            }}
          />
          Bỏ vào thùng rác các bản ghi không có trong
          file${whole && missing().length ? `: ${missing().join(', ')}` : ''}
        </label>
        <div id="restoreProgress" class="mt-2" role="status" ?hidden=${!progress}>${progress}</div>`,
    save: {
      id: 'restoreConfirmBtn',
      // A getter, so that the button's text follows the checkbox; a plain value would stay as it
      // was at opening.
      get label() {
        return hardDelete ? 'Khôi phục và bỏ phần còn lại' : 'Khôi phục'
      },
      danger: true,
      busy: 'Đang khôi phục…',
      disabled: () => !whole || !given().length,
      async run() {
        // Checked here as well, because the dialog can also be opened through the published
        // `_openRestoreModal`, without the card that only administrators see.
        if (!me.isAdmin) throw new Error('Chỉ quản trị viên được khôi phục dữ liệu.')
        // Time may have passed since the dialog opened. The question below and the deletions both
        // rest on these rows, and if reading fails nothing has been written yet.
        await readAll()
        const gone = hardDelete ? missing() : []
        const text = `${gone.join(', ')} đang có ở đây mà file không có.`
        // Asked only when something would really go into the trash, and before the first record is
        // written.
        if (
          gone.length &&
          !(await ask({ title: 'Bỏ phần còn lại vào thùng rác?', text, yes: 'Bỏ vào thùng rác', danger: true }))
        )
          return false
        const sum = { written: 0, deleted: 0, failed: 0 }
        // One collection after the other, so the progress line speaks of one list at a time.
        for (const name of given()) {
          const { name: collection, list } = stores[name]
          const count = await restoreCollection(collection, backup[name], hardDelete, list.rows, (done) => {
            progress = `${name}: ${done}/${backup[name].length}`
            redraw()
          })
          for (const kind of ['written', 'deleted', 'failed'] as const) sum[kind] += count[kind]
        }
        // Loaded again even when some records failed, because the others have changed the store.
        await Promise.all(backupLists.map((name) => stores[name].load()))
        const result = `${sum.written} bản ghi${sum.deleted ? `, bỏ ${sum.deleted} vào thùng rác` : ''}`
        progress = ''
        // Trying again is possible because each record is written whole under its own id: a second
        // run replaces and does not duplicate.
        if (sum.failed)
          throw new Error(`Đã khôi phục ${result}, nhưng ${sum.failed} bản ghi không ghi được. Bấm lần nữa để làm lại.`)
        showToast(`Đã khôi phục ${result}.`, 'success')
      },
    },
  })
}

/** For administrators, below the trash. */
export const backupCard = () =>
  me.isAdmin
    ? html`<section class="card card-body mt-2">
        <div class="k-bar align-items-center">
          <span><b>Bản sao lưu</b> mẫu soạn, phiếu kết quả SVR và theo dõi lấy mẫu</span>
          <span class="k-push d-flex flex-wrap gap-2">
            ${busyButton('💾 Sao lưu ra file', () => downloadBackup(), { look: 'btn btn-outline-secondary', busy: 'Đang sao lưu…' })}
            <label class="btn btn-outline-secondary">
              ♻️ Khôi phục từ file…
              <input type="file" class="visually-hidden" accept=".json,application/json" @change=${readChosenFile} />
            </label>
          </span>
        </div>
      </section>`
    : nothing

// `_openRestoreModal` does nothing until a file has been read successfully, since it takes the
// backup from `chosenBackup`.
publish({
  _onRestoreFileSelected: readChosenFile,
  _openRestoreModal: openRestoreDialog,
  _restoreCollection: restoreCollection,
})
