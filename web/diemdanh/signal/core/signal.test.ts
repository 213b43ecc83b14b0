/*
 * Runs describeGuardSignal over a table of live records against one fixed moment and compares
 * state, label and detail. The rows also pin down which finding wins when a record carries
 * several, and where silence turns into a lost signal. Every record is judged twice, with the
 * native source and without it.
 */
import { expect, test } from 'vitest'
import type { LiveGuard } from '#records/guards'
import { describeGuardSignal } from './signal'

/**
 * Fixed and passed in, so that the minutes of silence do not depend on when the test runs.
 */
const now = Date.parse('2026-12-23T08:00:00Z')
const minutes = (count: number) => now - count * 60_000

// 300,000 ms of silence is still online, one more is lost, even with GPS off. A heartbeat 90 s
// ahead of the clock counts as fresh. Battery 12% yields to an expired login, and 3% to a
// shutdown.
test.each<[LiveGuard, string, string, string]>([
  [{ lastHeartbeatAt: now }, 'online', 'Đang trực', 'vừa cập nhật'],
  [
    { lastHeartbeatAt: now + 9e4, moving: true, battery: 40, charging: true, batteryOptOk: false },
    'online',
    'Đang tuần tra',
    'vừa cập nhật · Pin 40% (đang sạc) · ⚠ app bị giới hạn pin (dễ bị đóng)',
  ],
  [{ lastHeartbeatAt: now - 300_000 }, 'online', 'Đang trực', 'cập nhật 5 phút trước'],
  [
    { lastHeartbeatAt: now - 300_001, gpsIssue: 'off' },
    'lost',
    'Mất tín hiệu 5 phút',
    'Mất sóng, tắt mạng, hoặc app bị hệ điều hành đóng',
  ],
  [{}, 'lost', 'Mất tín hiệu ', 'Mất sóng, tắt mạng, hoặc app bị hệ điều hành đóng'],
  [{ lastHeartbeatAt: minutes(75), battery: 5 }, 'lost', 'Mất tín hiệu 1 giờ 15 phút', 'Hết pin (lần cuối 5%)'],
  [
    { lastHeartbeatAt: minutes(9), battery: 12, authOk: false },
    'lost',
    'Mất tín hiệu 9 phút',
    'Phiên đăng nhập hết hạn — bảo vệ cần mở app đăng nhập lại',
  ],
  [{ lastHeartbeatAt: minutes(9), battery: 12 }, 'lost', 'Mất tín hiệu 9 phút', 'Có thể hết pin (lần cuối 12%)'],
  [
    { lastHeartbeatAt: minutes(9), battery: 3, trackingState: 'shutdown' },
    'lost',
    'Mất tín hiệu 9 phút',
    'Điện thoại bị tắt nguồn',
  ],
  [{ lastHeartbeatAt: minutes(120), trackingState: 'offduty' }, 'offduty', 'Hết ca', ''],
  [
    { lastHeartbeatAt: now, gpsIssue: 'off', mock: true, battery: 7 },
    'gps_off',
    'GPS bị tắt',
    'máy vẫn kết nối · Pin 7%',
  ],
  [
    { lastHeartbeatAt: now, gpsIssue: 'off', gpsOffWhy: 'Tắt trong cài đặt', battery: 7 },
    'gps_off',
    'GPS bị tắt',
    'Tắt trong cài đặt · máy vẫn có mạng',
  ],
  [{ lastHeartbeatAt: now, mock: true }, 'mock', 'Nghi dùng GPS giả lập', 'vị trí có thể không thật'],
  [
    { lastHeartbeatAt: now, gpsIssue: 'searching', fixAgeSec: 90 },
    'searching',
    'Đang tìm GPS',
    'máy vẫn kết nối · vị trí cuối 1 phút trước',
  ],
])('%o', (record, state, label, detail) => {
  // Only the three named fields are compared; icon, colour and the rest may change without failing
  // here.
  expect(describeGuardSignal({ source: 'native', ...record }, now)).toMatchObject({ state, label, detail })
  // No row sets a source itself, so the bare record must give null.
  expect(describeGuardSignal(record, now)).toBeNull()
})
