// What Windows Defender says about a computer, and how the computer is used.
import { html, nothing } from 'lit-html'
import { isThreatHandled } from '#itam/core/inventory'
import { configInfo, machineAgeInfo } from '#itam/core/hardware'
import { isOnline } from '#itam/core/state'
import { configLabel, greyBadge } from '#itam/devices/cells'
import type { InventoryGroups, ItDevice, Threat } from '#records/it-assets'
import { showDayTime } from '#utils/dates'
import { fmtDuration, fmtTime, labelledFacts, rowsTable } from './pieces'

const severities: Record<number, string> = { 1: 'Thấp', 2: 'Trung bình', 4: 'Cao', 5: 'Nghiêm trọng' }
const _sevTxt = (code: unknown) => severities[Number(code)] ?? 'Chưa rõ'

const states: Record<number, string> = {
  1: 'Đã phát hiện',
  2: 'Đã làm sạch',
  3: 'Đã cách ly',
  4: 'Đã xóa',
  5: 'Được cho phép',
  6: 'Đã chặn',
  102: 'Cách ly thất bại',
  103: 'Xóa thất bại',
  104: 'Cho phép thất bại',
  105: 'Bỏ dở',
  107: 'Chặn thất bại',
}
const _threatStatusTxt = (code: unknown) => states[Number(code)] ?? 'Chưa rõ'

/** Windows writes 20261104083012.000000+000, or /Date(milliseconds)/. */
function _cimDate(text = '') {
  const [, year, month, day, hours, minutes] = /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)/.exec(text) ?? []
  if (year) return `${day}/${month}/${year} ${hours}:${minutes}`
  const [, ms] = /\/Date\((\d+)\)/.exec(text) ?? []
  return (ms ? showDayTime(Number(ms)) : showDayTime(text)) || text
}

const onOff = (value: boolean | undefined) =>
  value === true
    ? html`<span class="text-success">✓ Bật</span>`
    : value === false
      ? html`<span class="text-danger">✗ Tắt</span>`
      : '—'
const isAge = (days: number | undefined): days is number => typeof days === 'number' && days >= 0

const threatTable = (threats: readonly Threat[]) =>
  rowsTable(
    threats.map((one) => ({
      name: one.name,
      level: _sevTxt(one.severityId),
      state: html`<span class=${isThreatHandled(one) ? 'text-success' : 'text-danger'}
        >${_threatStatusTxt(one.statusId)}</span
      >`,
      at: _cimDate(one.detectedAt),
    })),
    ['name', 'level', 'state', 'at'],
    ['Tên', 'Mức', 'Xử lý', 'Phát hiện'],
  )

export function defenderSect({ defender }: InventoryGroups) {
  const { status, threats = [] } = defender ?? {}
  if (!status)
    return 'Không có dữ liệu Defender (máy dùng AV bên thứ 3, Defender tắt, hoặc agent chưa cập nhật bản mới).'
  const { antivirusSignatureAge: age, quickScanAge: scan } = status
  const open = threats.filter((one) => !isThreatHandled(one)).length
  return html`${labelledFacts([
    ['Bảo vệ real-time', onOff(status.realTimeProtectionEnabled)],
    ['Dịch vụ chống virus', onOff(status.antivirusEnabled)],
    ['Giám sát hành vi', onOff(status.behaviorMonitorEnabled)],
    ['Chống giả mạo (Tamper)', onOff(status.isTamperProtected)],
    [
      'Tuổi mẫu virus',
      isAge(age) ? html`${age} ngày ${age > 7 ? html`<span class="text-danger">⚠ quá cũ</span>` : nothing}` : '—',
    ],
    ['Chế độ chạy', status.amRunningMode || '—'],
    ['Quét nhanh gần nhất', isAge(scan) ? `${scan} ngày trước` : '—'],
    ['Phiên bản mẫu', status.antivirusSignatureVersion || '—'],
  ])}
  ${
    threats.length
      ? html`<h4 class="h6 m-0">
            🦠 Mối đe dọa Defender đã phát hiện
            (${threats.length})${open ? html` — <span class="text-danger">${open} chưa xử lý dứt điểm</span>` : nothing}:
          </h4>
          ${threatTable(threats)}
          ${
            open
              ? html`<div class="alert alert-danger m-0">
                  ⚠ Có mối đe dọa CHƯA xử lý dứt điểm — kiểm tra/quét lại máy này ngay.
                </div>`
              : nothing
          }`
      : html`<div>✓ Defender chưa ghi nhận mối đe dọa nào trên máy này.</div>`
  }`
}

export function usageSect(device: ItDevice) {
  const { uptimeSeconds, loggedInUsers = [], lastLoginTs = 0 } = device.summary ?? {}
  const { note } = configInfo(device)
  const { age, src } = machineAgeInfo(device)
  return html`${labelledFacts([
      [
        'Trạng thái',
        html`<span class=${isOnline(device) ? 'k-st ok' : 'k-st'}>${isOnline(device) ? 'Online' : 'Offline'}</span>`,
      ],
      [
        'Phân loại cấu hình',
        html`${configLabel(device)}${note === '—' ? nothing : ` (${note})`}${
          age === undefined ? nothing : html` · <small class="text-secondary">tuổi ~${age} năm (${src})</small>`
        }`,
      ],
      ['Thời gian bật máy (uptime)', fmtDuration(uptimeSeconds)],
      [
        'Người đăng nhập',
        loggedInUsers.length
          ? loggedInUsers.map((one) => html`${greyBadge(`👤 ${one}`)} `)
          : 'Không có ai đăng nhập (lúc thu thập)',
      ],
      ['Đăng nhập gần nhất', lastLoginTs > 0 ? fmtTime(lastLoginTs * 1000) : '—'],
    ])}
    <small class="text-secondary"
      >Ảnh chụp tại lần thu thập gần nhất (mỗi 6 giờ) — tín hiệu "máy có người dùng", <strong>chưa phải</strong> % thời
      gian sử dụng (cần Mức 2).</small
    >`
}
