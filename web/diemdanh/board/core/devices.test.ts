/*
 * Checks how a guard's signal and app status become the words on the board. Each row of the first
 * test passes through describeGuardSignal, signalKind and signalWords in turn, as on the board
 * itself. The second test covers version codes, the choice of app state and the form of distances.
 */
import { expect, test } from 'vitest'
import { describeGuardSignal } from '#diemdanh/signal/core/signal'
import type { LiveGuard } from '#records/guards'
import { appInfo, signalKind, distanceText, verCode, signalWords } from './devices'

const now = Date.now()
/**
 * The row's own fields are spread last, so `source: undefined` overrides 'native' and leads to the
 * legacy words.
 */
const signal = (record: LiveGuard) => ({
  isOffline: false,
  guardSignal: describeGuardSignal({ source: 'native', lastHeartbeatAt: now, ...record }, now),
})

test.each<[LiveGuard, string, string, string]>([
  [{ battery: 15 }, 'battery', 'Pin 15%', 'Nhắc bảo vệ cắm sạc để định vị không bị gián đoạn.'],
  [{ battery: 16 }, 'online', 'Đang trực', ''],
  [{ battery: 5, charging: true }, 'online', 'Đang trực', ''],
  [{ gpsIssue: 'off', battery: 7, charging: true }, 'gps_off', 'GPS bị tắt', 'máy vẫn kết nối'],
  [
    { source: undefined },
    'legacy',
    'App cũ',
    'Đang dùng bản web/app cũ — vị trí KHÔNG ghi khi tắt màn hình. Nhắc cài app hiện trường mới.',
  ],
])('%o', (record, kind, label, reason) => {
  const entry = signal(record)
  expect(signalKind(entry)).toBe(kind)
  expect(signalWords(entry, signalKind(entry))).toEqual({ label, reason })
})

test('which application a telephone runs', () => {
  const latest = { v: '2.4.10', code: 20_410 }
  const kind = (status: LiveGuard | null, record?: object, newest: typeof latest | null = latest) =>
    appInfo({ gpsStatusData: status }, record, newest).k
  expect(['2.4.10', '2.4.10-beta', '2.4', 'beta-2.4.10'].map(verCode)).toEqual([20_410, 20_410, 0, 0])
  // '2.4' has no patch number, so its code is 0 and it counts as outdated; without a newest
  // release even 2.3.0 passes as new.
  expect([
    kind({ appVersion: '2.4.10' }),
    kind({ appVersion: '2.3.0' }),
    kind({ appVersion: '2.3.0' }, { v: '2.4.10' }),
    kind({ appVersion: '2.4' }),
    kind({ appVersion: '2.3.0' }, undefined, null),
    kind({ latitude: 11 }),
    kind(null),
  ]).toEqual(['new', 'outdated', 'new', 'outdated', 'new', 'old', 'none'])
  // 999.6 is below the limit before it is rounded, hence 1000 m and not 1,0 km.
  expect([999.6, 1000, 12_345].map(distanceText)).toEqual(['1000 m', '1,0 km', '12,3 km'])
})
