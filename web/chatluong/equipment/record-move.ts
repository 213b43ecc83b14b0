// A record that was entered for the wrong device goes to its own, with its scan.
import { html } from 'lit-html'
import { suggestions } from '#components/choices'
import { openDialog } from '#components/dialog'
import { showToast } from '#components/toast'
import type { DeviceRecord, LabDevice } from '#records/laboratory-devices'
import { uploadAttachment } from '#chatluong/frame/attachments'
import { equipment } from '#chatluong/frame/page'
import { isMain } from '#chatluong/equipment/core/control-plan'
import { codeForm } from '#chatluong/equipment/core/scanned-certificates'
import { isUnsentId } from '#utils/lists/device-list'
import { reasonOf } from '#utils/reason'
import { download } from '#utils/server/download'
import { byText } from '#utils/text'
import { changeRecord } from './equipment-records'

/** The scan lies in the device's own folder; a copy that fails leaves the record its old file. */
async function copiedFile({ fileUrl, fileName, soGiay }: DeviceRecord, { id, code }: LabDevice) {
  // An empty object adds nothing to the fields of the move, so just the device changes.
  if (!fileUrl) return {}
  try {
    const scan = await download(fileUrl)
    // Without a stored name one is made from the new device's code and the paper's number: 'CB-03'
    // and no number give 'CB-03_giay.pdf'.
    const name = fileName || `${code || 'TB'}_${soGiay || 'giay'}.pdf`
    const type = scan.type || 'application/pdf'
    const { url, ten, duong } = await uploadAttachment(`qlcl/equipmentRecords/${id}`, new File([scan], name, { type }))
    return { fileUrl: url, fileName: ten, filePath: duong }
  } catch (error) {
    // The error ends here on purpose of the move: the record still changes device and goes on
    // pointing to its old file.
    console.warn('[equipment] the scan stays where it is', error)
    return {}
  }
}

/** Asks for the device; `moved` runs when the record is there. */
export function moveRecord(record: DeviceRecord, moved: () => Promise<void>) {
  // Copied before sorting, since `sort` would reorder the shared list. The dialog searches this
  // same list later, so devices with an unsent id cannot be chosen.
  const sorted = [...equipment].filter(({ id }) => !isUnsentId(id)).sort(byText(({ code }) => code))
  openDialog({
    title: `Chuyển bản ghi "${record.soGiay || record.noiDung || ''}" sang thiết bị nào?`,
    guard: false,
    body: () =>
      html`<label class="form-label" for="equipMoveTo"
          >Gõ MÃ thiết bị (vd CB-03). Danh mục có ${sorted.length} thiết bị.</label
        >
        <input class="form-control" id="equipMoveTo" list="equipMoveCodes" autocomplete="off" />
        <datalist id="equipMoveCodes">${suggestions(sorted.map(({ code = '' }) => code))}</datalist>`,
    save: {
      label: 'Chuyển bản ghi',
      busy: 'Đang chuyển…',
      async run({ element }) {
        // The exact code wins, apart from case and outer spaces; the looser `codeForm` is tried
        // after that. An input whose form is empty is kept out of the second search, or it would
        // match a device whose form is empty too.
        const typed = element.querySelector<HTMLInputElement>('#equipMoveTo')!.value.trim()
        const to =
          sorted.find(({ code }) => code?.trim().toLowerCase() === typed.toLowerCase()) ??
          sorted.find(({ code }) => !!codeForm(typed) && codeForm(code) === codeForm(typed))
        if (!to) throw new Error(`Không có thiết bị nào mã "${typed}"`)
        // Ends without a write, and `moved` is not called.
        if (to.id === record.equipId) return showToast('Vẫn là thiết bị cũ', 'warning')
        try {
          // The copy is finished first, so the new device and the new file go into one change.
          await changeRecord({ id: record.id, fields: { equipId: to.id, ...(await copiedFile(record, to)) } })
        } catch (error) {
          throw new Error(`Không chuyển được: ${reasonOf(error)}`, { cause: error })
        }
        const planned = isMain(record.loai) ? ' — đã tính lại lịch cho cả hai thiết bị' : ''
        showToast(`Đã chuyển sang ${to.code}${planned}`, 'success')
        // Outside the `try`, so an error in here is not reported as a failed move.
        await moved()
      },
    },
  })
}
