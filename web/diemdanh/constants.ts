// What the company may want to change on the attendance page.

/** How positions are taken and judged; a manager changes the last three for as long as the page is open. */
export const GPS_SETTINGS = {
  /** Seconds between two positions of a guard in a browser. */
  securityGpsInterval: 15,
  /** Metres that make a new point. */
  minMovementDistance: 5,
  /** Milliseconds. */
  gpsTimeout: 20_000,
  gpsMaximumAge: 10_000,
  /** Metres, seconds, minutes. */
  warningDistance: 500,
  updateInterval: 30,
  offlineThreshold: 5,
}

/** Permissions of the application as people read them: icon, label, colour. */
export const PERMISSIONS: Record<string, readonly [icon: string, label: string, colour: string]> = {
  '*': ['👑', 'Toàn quyền', 'var(--k-bad)'],
  'checkin:create': ['📷', 'Điểm danh', 'var(--k-green)'],
  'checkin:approve': ['✅', 'Duyệt điểm danh', 'var(--k-green)'],
  'checkin:delete': ['🗑️', 'Xóa điểm danh', 'var(--k-bad)'],
  'face:enroll': ['🙂', 'Đăng ký khuôn mặt', 'var(--k-green)'],
  'face:delete': ['🗑️', 'Xóa khuôn mặt', 'var(--k-bad)'],
  'patrol:create': ['🔍', 'Kiểm tra hiện trường', 'var(--k-green)'],
  'report:view': ['📊', 'Xem báo cáo', 'var(--k-ink)'],
  'gps:view': ['📍', 'Xem vị trí bảo vệ', 'var(--k-ink)'],
}

/** Milliseconds between two looks at the moving picture: for one person, for everybody in view. */
export const DETECTION_INTERVAL = 500
export const MULTIPLE_FACES_INTERVAL = 700
/** Milliseconds after a recognised face until the next one counts. */
export const RECOGNITION_COOLDOWN = 3000
/** Milliseconds until the same person is checked in again without a press. */
export const MULTIPLE_FACES_COOLDOWN = 300_000
/** Refused tests of location in a row after which a guard is kept from working on; the pace of tests and reminders, ms. */
export const GPS_FAIL_THRESHOLD = 3
export const HEALTH_EVERY = 60_000
export const WARNING_EVERY = 30_000

/** Milliseconds after which a device fetches the faces of its unit anew, and administrators' devices fill in missing units. */
export const FACE_SYNC_EVERY = 4 * 3_600_000
export const FACE_FIX_EVERY = 7 * 86_400_000
/** How often an open page asks which faces were taken back. */
export const TAKEN_BACK_EVERY = 5 * 60_000
/** People shown in the list of faces; a name or a reception point brings the others. */
export const ROSTER_ROWS = 60

/** The photos of an enrolment, in their order; the first one is what a face is recognised by. */
export const enrollAngles = [
  { angle: 'front', icon: '😐', text: 'Nhìn thẳng' },
  { angle: 'left', icon: '👈', text: 'Quay nhẹ sang trái' },
  { angle: 'right', icon: '👉', text: 'Quay nhẹ sang phải' },
  { angle: 'up', icon: '👆', text: 'Ngẩng nhẹ lên' },
  { angle: 'down', icon: '👇', text: 'Cúi nhẹ xuống' },
]
