// A device that the register lacks, made from its certificate.
import { openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import type { LabDevice } from '#records/laboratory-devices'
import { codeForm, type ReadCertificate } from '#chatluong/equipment/core/scanned-certificates'
import { deviceById, devices, loadEquipment } from '#chatluong/equipment/equipment'
import { equipment } from '#chatluong/frame/page'
import { formDraft, registerFields } from '#chatluong/register-frame/register-form'
import { html } from 'lit-html'

/**
 * Opens a dialog prefilled from the certificate and hands the stored device to `made`. That
 * happens only after the record is saved, the register is loaded again and the new id is found in
 * it; the checks that fail before then end in a toast and `false`, and `made` is not called.
 */
export function openNewDevice(cert: ReadCertificate, source: string, made: (device: LabDevice) => void) {
  // Stands in for the range when the certificate gives none as text. With min 0, max 220 and unit
  // g it becomes `0÷220 g`; without a min it is `220 g`, because empty parts are dropped before
  // joining.
  const span = [cert.min && `${cert.min}÷`, cert.max, cert.unit && ` ${cert.unit}`].filter(Boolean).join('').trim()
  // The keys have to match the field names in the dialog and in the stored record, as `run` copies
  // them over as they are. The location starts empty for somebody to fill in.
  const row = {
    code: cert.idCode ?? '',
    name: cert.deviceName ?? '',
    brand: cert.brand ?? '',
    model: cert.model ?? '',
    serial: cert.serial ?? '',
    range: cert.range || span,
    resolution: [cert.d || cert.resolution || cert.e, cert.scaleUnit].filter(Boolean).join(' '),
    unit: cert.unit ?? '',
    location: '',
  }
  const form = formDraft('hcMay', row)
  return openDialog({
    size: 'lg',
    title: `＋ Lập thiết bị mới từ giấy ${cert.certNo ?? ''} (trang ${cert.pageStart ?? '?'})`,
    body: () =>
      html`${registerFields(form, [
          { name: 'code', label: 'Mã thiết bị', required: true },
          { name: 'name', label: 'Tên thiết bị', required: true },
          { name: 'brand', label: 'Hãng' },
          { name: 'model', label: 'Model / kiểu' },
          { name: 'serial', label: 'Số sê-ri' },
          { name: 'range', label: 'Phạm vi đo' },
          { name: 'resolution', label: 'Độ chia / độ phân giải' },
          { name: 'unit', label: 'Đơn vị đo' },
          { name: 'location', label: 'Nơi sử dụng' },
        ])}
        <p class="form-text">Chu kỳ, mốc hiệu chuẩn sẽ tự cập nhật theo giấy khi bấm Áp dụng.</p>`,
    save: {
      label: 'Tạo & gán vào giấy này',
      async run() {
        // Trims into a new object, so the draft keeps what was typed. A code of nothing but spaces
        // becomes empty here and is stopped by the next check.
        const fields = Object.fromEntries(Object.entries(row).map(([key, text]) => [key, text.trim()])) as typeof row
        if (!fields.code || !fields.name) {
          showToast('Phải có mã và tên thiết bị', 'warning')
          return false
        }
        await devices.load() // somebody else may have added it
        // Compared by `codeForm`, so a code that differs only in accents or signs counts as taken
        // too.
        if (equipment.some(({ code }) => codeForm(code) === codeForm(fields.code))) {
          const text = `Mã "${fields.code}" đã có trong danh mục — chọn thiết bị đó ở ô gán thay vì tạo mới`
          showToast(text, 'error')
          return false
        }
        // Keeps the code as the certificate has it, even if another was typed into the form;
        // without one the second part is false and is filtered out below.
        const note = [
          `Lập từ giấy ${cert.certNo ?? ''} (AI đọc ${source})`,
          cert.idCode && `Mã nhận dạng trên giấy: ${cert.idCode}`,
        ]
        const record = {
          ...fields,
          status: 'active',
          plan: {},
          indicators: {},
          note: note.filter(Boolean).join(' · '),
          createdBy: me.id,
        } as const
        let id: string
        try {
          // Only a failed save is caught and told here. An error while loading, before or after
          // it, goes on to whoever called `run`.
          id = await devices.save(record)
        } catch (error) {
          showToast(`Không tạo được thiết bị: ${reasonOf(error)}`, 'error')
          return false
        }
        await loadEquipment()
        const device = deviceById(id)
        if (device) made(device)
        showToast(`Đã thêm thiết bị ${fields.code} vào danh mục và gán vào giấy này`, 'success')
      },
    },
  })
}
