// For administrators of attendance: all faces of the company onto this device, or those of this device to the company.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { ask, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { deleteFaceDescriptor, getAllRegisteredFaces, saveFaceDescriptor, whenFacesChange } from '#diemdanh/faces/store'
import { isAuditor, addCard, hideLoading, isDiemdanhAdmin, showLoading, whenOpened } from '#diemdanh/page'
import { type FaceEnrolment, FACES } from '#records/faces'
import { collection, db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { publish } from '#utils/modules'
import { readWhole } from '#utils/lists/whole-collection'
import { hasDescriptor, isOutdated } from './core/roster'

/**
 * Changed in place by updateDatabaseInfo and read by the card at its next drawing.
 */
const info = { count: 0, size: '~0 KB' }
async function updateDatabaseInfo() {
  try {
    const faces = await getAllRegisteredFaces()
    // The size is the length of the faces as JSON text, not what the store takes: 2048 characters
    // give "~2.00 KB".
    Object.assign(info, { count: faces.length, size: `~${(JSON.stringify(faces).length / 1024).toFixed(2)} KB` })
    redraw()
  } catch (error) {
    // The card keeps the figures of the last successful count.
    console.warn('[faces]', error)
  }
}

/**
 * Two flags, so that only the button of the running work shows the hourglass, though either flag
 * keeps both works from starting.
 */
const busy = { upload: false, download: false }
/**
 * Frame of both transfers: it refuses to start offline or beside another transfer, and turns
 * whatever `work` throws into a message that begins with `failed`. A `work` that returns early, as
 * after a "no" to the question, still passes through the clean-up at the end.
 */
async function run(kind: keyof typeof busy, failed: string, work: () => Promise<unknown>) {
  if (!navigator.onLine) return showToast('Không có kết nối mạng!', 'error')
  if (busy.upload || busy.download) return
  // Set before the first await, so a second tap already finds it.
  busy[kind] = true
  redraw()
  try {
    await work()
  } catch (error) {
    console.error('[faces]', error)
    showToast(`${failed}: ${reasonOf(error)}`, 'error')
  } finally {
    busy[kind] = false
    hideLoading()
  }
}

/**
 * Only false is dropped; an empty text stays as a blank line. That is why the callers write
 * !!skipped: a bare 0 would pass the filter and be printed as "0".
 */
const lines = (...texts: (string | false)[]) => texts.filter((text) => text !== false).join('\n')

/** Enrolments that were taken back or made anew stay so, whatever an old device still holds. */
const uploadFacesToCloud = () =>
  run('upload', 'Lỗi upload', async () => {
    const faces = await getAllRegisteredFaces()
    if (!faces.length) return showToast('Không có khuôn mặt local để upload', 'warning')
    const title = `📤 Upload ${faces.length} khuôn mặt lên Cloud?`
    if (!(await ask({ title, text: 'Điều này sẽ cho phép các thiết bị khác tải về.', yes: 'Upload' }))) return
    showLoading(`Đang upload ${faces.length} khuôn mặt...`)
    const counts = { uploaded: 0, skipped: 0, errors: 0 }
    // The faces go up one after another, and the try stands inside the loop: one that fails is
    // counted and the rest still go.
    for (const face of faces)
      try {
        const { employeeId, employeeName: name, employeeCode, descriptor } = face
        // The employee's id is also the id of the record, which is how syncFacesFromCloud finds
        // the same face again.
        const place = doc(db, FACES, employeeId)
        // A face without a descriptor starts no transaction and counts as skipped, as does one the
        // transaction declines to write.
        const written =
          !!descriptor?.length &&
          (await runTransaction(db, async (transaction) => {
            // Read inside the transaction: if the record changes before the write is through,
            // Firestore runs this function again and the test below sees the new state.
            const stored = (await transaction.get(place)).data() as FaceEnrolment | undefined
            // For example, a device face of 05:00 gives way to a record enrolled at 05:10 with
            // other numbers. Where no record exists, `stored` is undefined and the face is written
            // as a new one.
            if (stored?.status === 'deleted' || isOutdated(face, stored)) return false
            const record: FaceEnrolment = {
              name,
              employeeCode: employeeCode || '',
              faceDescriptor: Array.from(descriptor),
              hasOfflineDescriptor: true,
              lastUpdated: serverTimestamp() as unknown as Date,
              uploadedFrom: 'local_sync',
              status: 'active',
            }
            // Merging leaves the fields that are not listed above, such as the photos of the
            // enrolment, as they were.
            transaction.set(place, record, { merge: true })
            return true
          }))
        counts[written ? 'uploaded' : 'skipped']++
      } catch (error) {
        console.warn('[faces]', error)
        counts.errors++
      }
    const { uploaded, skipped, errors } = counts
    // Hidden here already, because `run` does so only after the closing message has been awaited.
    hideLoading()
    if (uploaded) showToast(`Đã upload ${uploaded} khuôn mặt!`, 'success')
    await showAlert(
      lines(
        errors ? '⚠️ Upload chưa hoàn tất' : '✅ Upload hoàn tất!',
        '',
        `📤 Đã upload: ${uploaded} khuôn mặt`,
        !!skipped && `⏭️ Bỏ qua: ${skipped}`,
        !!errors && `❌ Lỗi: ${errors}`,
        '',
        '💡 Giờ có thể "Tải từ Cloud" trên thiết bị khác.',
      ),
    )
  })

/** Afterwards the device holds exactly the enrolled faces. */
const syncFacesFromCloud = () =>
  run('download', 'Lỗi đồng bộ', async () => {
    showLoading('Đang tải danh sách từ Cloud...')
    // Fetches just the fields used below; another one read from `record` would be undefined until
    // it is added here.
    const select = { fields: ['name', 'employeeCode', 'faceDescriptor'].map((fieldPath) => ({ fieldPath })) }
    // The list must be whole, since a face on the device that is missing from it is deleted
    // further down.
    const found = await readWhole(collection(db, FACES), [['status', '==', 'active']], { select }) // never a part of them
    // Ends before anything is deleted, so an empty answer does not clear the device.
    if (!found.length) return showToast('Không có khuôn mặt nào trên Cloud', 'warning')
    // Taken before the first save: these faces are the candidates for deletion.
    const before = await getAllRegisteredFaces()
    showLoading(`Đang đồng bộ ${found.length} nhân viên...`)
    const counts = { downloaded: 0, deleted: 0, skipped: 0, errors: 0 }
    const enrolled = new Set<string>()
    for (const { id, data } of found) {
      const record = data as FaceEnrolment
      // Such a record does not enter `enrolled`, so a face the device holds under its id is
      // deleted below.
      if (!hasDescriptor(record)) {
        counts.skipped++
        continue
      }
      // Noted before the save, so that a failed save leaves the older face on the device instead
      // of having it deleted.
      enrolled.add(id)
      try {
        await saveFaceDescriptor(id, record.name ?? '', record.employeeCode ?? '', record.faceDescriptor!)
        counts.downloaded++
      } catch (error) {
        console.warn('[faces]', error)
        counts.errors++
      }
    }
    // Example: the device held A, B and C; the cloud has A and D, and B without a descriptor. A
    // and D are saved, B and C deleted, and the message reads "+2, -2" with one skipped. A failed
    // deletion is logged and the loop goes on.
    for (const { employeeId } of before)
      if (!enrolled.has(employeeId))
        await deleteFaceDescriptor(employeeId).then(
          () => counts.deleted++,
          (error) => console.warn('[faces]', error),
        )
    const { downloaded, deleted, skipped, errors } = counts
    hideLoading()
    showToast(`Đồng bộ: +${downloaded}, -${deleted}`, 'success')
    await showAlert(
      lines(
        errors ? '⚠️ Đồng bộ chưa hoàn tất' : '✅ Đồng bộ hoàn tất!',
        '',
        `📥 Đã tải: ${downloaded} khuôn mặt`,
        !!deleted && `🗑️ Đã xóa local: ${deleted} (không còn trên Cloud)`,
        !!skipped && `⏭️ Bỏ qua: ${skipped} (chưa có descriptor)`,
        !!errors && `❌ Lỗi: ${errors}`,
      ),
    )
  })

// Others than administrators get an empty card; an auditor sees the figures but neither button.
addCard('enrollment', 70, 'adminDatabaseSection', () =>
  isDiemdanhAdmin()
    ? html`<div class="card mb-3">
        <div class="card-body">
          <h2 class="h5">☁️ Đồng bộ Cloud <span class="k-st info">Admin</span></h2>
          <p>Đồng bộ khuôn mặt giữa thiết bị này và Cloud.</p>
          ${
            isAuditor()
              ? nothing
              : html`<div class="d-flex flex-wrap gap-2 mb-3">
                  ${button(busy.upload ? '⏳ Đang upload...' : '📤 Upload lên Cloud', uploadFacesToCloud, {
                    look: 'btn btn-outline-secondary flex-fill',
                    id: 'uploadCloudBtn',
                    disabled: busy.upload,
                  })}
                  ${button(busy.download ? '⏳ Đang đồng bộ...' : '📥 Tải từ Cloud', syncFacesFromCloud, {
                    look: 'btn btn-outline-secondary flex-fill',
                    id: 'syncCloudBtn',
                    disabled: busy.download,
                  })}
                </div>`
          }
          <b>📊 Database Info:</b><br />
          • Tổng khuôn mặt local: <span id="dbFaceCount">${info.count}</span><br />
          • Kích thước: <span id="dbSize">${info.size}</span>
        </div>
      </div>`
    : nothing,
)
/**
 * The rights are tested first, so a device whose card stays empty does not read all its faces for
 * the figures.
 */
const look = () => isDiemdanhAdmin() && updateDatabaseInfo()
whenFacesChange(look)
whenOpened(['enrollment'], look)

publish({ uploadFacesToCloud, syncFacesFromCloud, updateDatabaseInfo })
