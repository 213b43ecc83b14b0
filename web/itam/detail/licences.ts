// What a computer's licences amount to, in one conclusion, and the licences behind it.
import { html, nothing } from 'lit-html'
import { amberBadge, greenBadge, greyBadge, licTypeLabel, redBadge } from '#itam/devices/cells'
import { licenceChannel, type Channel, officeInUse, statusOf, windowsOnKms } from '#itam/core/licences'
import { crackEval, page } from '#itam/page'
import type { ItDevice, Licence, LicenceGroup } from '#records/it-assets'

export function statusBadge(record: Licence, channel: Channel) {
  const status = statusOf(record)
  if (status === '1') return greenBadge('✓ Đã kích hoạt')
  if (channel === 'subscription' && status !== '0') return greenBadge('✓ Đang hoạt động')
  return status === '0' ? redBadge('✗ Chưa kích hoạt') : amberBadge(record.statusText || '?')
}

const channelBadge = (channel: Channel) => (channel ? greyBadge(licTypeLabel(channel)) : nothing)
const keyTag = ({ partialKey }: Licence) => (partialKey ? html`<code>…${partialKey}</code>` : nothing)

const line = (record: Licence) => {
  const channel = licenceChannel(record)
  return html`${statusBadge(record, channel)} ${channelBadge(channel)} ${keyTag(record)}
    <small class="text-secondary">${record.name}</small>`
}

export type Conclusion = 'crack' | 'volume' | 'lawful' | 'open'

export function conclusionOf(license: LicenceGroup, volume: boolean): Conclusion {
  const { lawful, kms } = officeInUse(license)
  const windowsKms = windowsOnKms(license)
  if (!volume && (windowsKms || (kms.length && !lawful.length))) return 'crack'
  if (volume && (windowsKms || kms.length)) return 'volume'
  return lawful.length || (license.windows && statusOf(license.windows) === '1') ? 'lawful' : 'open'
}

const banners: Record<Conclusion, [look: string, text: string]> = {
  crack: [
    'alert alert-danger',
    '🚫 KẾT LUẬN: CRACK — kích hoạt bằng KMS giả lập (KMSpico, KMSAuto), KHÔNG phải bản quyền.',
  ],
  volume: [
    'alert alert-info',
    'ⓘ KẾT LUẬN: Kích hoạt qua KMS/Volume — coi là hợp lệ theo hợp đồng Volume Licensing đã khai báo.',
  ],
  lawful: ['alert alert-success', '✓ KẾT LUẬN: Bản quyền hợp lệ — không phát hiện crack đang kích hoạt.'],
  open: ['alert alert-warning', '⚠ KẾT LUẬN: Chưa kích hoạt / chưa xác định — cần kiểm tra.'],
}

/** The licences that count: lawful ones, else those of a key server, else whatever has a channel. */
export function officeShown(license: LicenceGroup) {
  const { used, lawful, kms } = officeInUse(license)
  if (lawful.length) return lawful
  return kms.length ? kms : used.filter((one) => licenceChannel(one) !== '')
}

export function licHtml(license: LicenceGroup = {}) {
  const { windows, office = [] } = license
  const { lawful, kms } = officeInUse(license)
  const shown = officeShown(license)
  const hidden = office.length - shown.length
  const [look, text] = banners[conclusionOf(license, page.volume)]
  const grace = shown.some((one) => licenceChannel(one) === 'subscription' && statusOf(one) !== '1')
  return html`<div class="${look} m-0">${text}</div>
    ${windows && html`<div><strong>Windows:</strong> ${line(windows)}</div>`}
    ${
      office.length
        ? html`<div>
            <strong>Office:</strong> ${shown.length ? nothing : 'đã cài nhưng chưa kích hoạt.'}
            ${shown.map((one) => html`<div>${line(one)}</div>`)}
          </div>`
        : nothing
    }
    ${
      grace
        ? html`<div>
            ✓ Microsoft 365 báo "Grace/Notification" là <strong>bình thường</strong> (license theo tài khoản; đăng nhập
            để xác nhận).
          </div>`
        : nothing
    }
    ${
      lawful.length && kms.length
        ? html`<small
            ><em>ⓘ Máy còn dấu vết KMS cũ nhưng đã có giấy phép hợp lệ đang dùng — nên gỡ gói KMS để sạch.</em></small
          >`
        : nothing
    }
    ${
      hidden
        ? html`<small
            ><em>Đã ẩn ${hidden} gói khác (miễn phí/chưa kích hoạt/tàn dư — không phải giấy phép hiện tại).</em></small
          >`
        : nothing
    }`
}

/** The signals behind the verdict on a computer's activation. */
export function crackSect(device: ItDevice) {
  const { signals } = crackEval(device)
  return signals.length
    ? html`<ul class="m-0">
        ${signals.map(({ s, t }) => html`<li>${s === 'high' ? redBadge('Nặng') : amberBadge('Vừa')} ${t}</li>`)}
      </ul>`
    : '✓ Không có dấu vết bẻ khóa.'
}
