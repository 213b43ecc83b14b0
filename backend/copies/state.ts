// What the server knows of itself: room on the disk, copies, timed work, clock. The terminal says it at the start, the
// administrators' notices every night, and what is wrong stands on their portal until it is mended.
import { statfsSync } from 'node:fs'
import { isClosed, metDamage } from '#backend/disk'
import { clockInDoubt, type ClockInDoubt, type JobRun, RUNS } from '#backend/jobs/index'
import type { Backend } from '#backend/services'
import { showDayTime } from '#utils/dates'
import { type CopyNote, databases, lastCopy, noteOf } from './copy'

const DAY = 86_400_000
/** Less room than this is a matter of days, bytes. */
const LITTLE_ROOM = 2e9
const NO_ROOM = 2e7
/** A server that was off for days makes its copy as soon as it is on again: until then nothing has failed. ms */
const COPIED_WITHIN = 3_600_000
/** The nightly copy's name among the jobs. */
export const COPYING = 'nightly copy'

export interface State {
  /** Bytes. */
  free: number
  /** Nothing can be written, whatever room there is. */
  closed: boolean
  /** Since when people see an older state, which they can only read: the copy's time. */
  older?: string
  /** People have met a damaged page of the documents: they do not wait for the check at night. */
  damaged: boolean
  copy?: CopyNote
  jobs: ({ name: string } & JobRun)[]
  now: Date
  /** Milliseconds since the server was started. */
  up: number
  /** Milliseconds by which the clock is behind the newest record. It goes wrong while the machine is off. */
  behind: number
  /** It has leapt ahead, or the server was off for long. */
  doubt: ClockInDoubt | null
}

/** Null in memory. */
export async function stateOf({ dataDir, reading, documents, store }: Backend): Promise<State | null> {
  if (!dataDir) return null
  const { bavail, bsize } = statfsSync(dataDir)
  const now = new Date()
  return {
    free: bavail * bsize,
    closed: isClosed(dataDir),
    damaged: metDamage || (!!reading && reading !== dataDir),
    older: reading && reading !== dataDir ? noteOf(reading)?.at : undefined,
    copy: await lastCopy(dataDir),
    jobs: documents.list<JobRun>(RUNS).flatMap(({ id, data }) => (data.startedAt ? { ...data, name: id } : [])),
    now,
    up: process.uptime() * 1000,
    behind: process.uptime() < 86_400 ? store.now() / 1000 - now.getTime() : 0,
    doubt: clockInDoubt({ documents }),
  }
}

const size = (bytes: number) =>
  bytes < 1e9 ? `${Math.floor(bytes / 1e6)} MB` : `${(bytes / 1e9).toFixed(1).replace('.', ',')} GB`
const hours = (ms: number) => `${Math.round(ms / 360_000) / 10}`.replace('.', ',')

/** Sentences for administrators; none when all is well. */
export function troublesOf({ free, closed, copy, jobs, now, up, behind, ...state }: State): string[] {
  const copying = jobs.find(({ name }) => name === COPYING)
  const last = copy ? `Bản sao lành gần nhất: ${showDayTime(copy.at)}.` : 'Chưa có bản sao nào.'
  const damaged = /(\w+\.db) is damaged/.exec(copying?.error ?? '')?.[1] ?? (state.damaged && databases[0])
  const hasFailed = !!copying?.error
  const old = copy ? now.getTime() - Date.parse(copy.at) > 2 * DAY && (hasFailed || up > COPIED_WITHIN) : hasFailed
  return [
    state.older &&
      `Dữ liệu trên máy chủ bị hỏng nên không mở được. Mọi người chỉ xem được bản sao ${showDayTime(state.older)} và không lưu được gì. Cần khôi phục ngay.`,
    (closed || free < NO_ROOM) &&
      (free < NO_ROOM
        ? 'Ổ đĩa máy chủ đã đầy: không lưu được gì. Xoá bớt tệp trên máy chủ hoặc thêm ổ đĩa.'
        : 'Ổ đĩa máy chủ không cho ghi: không lưu được gì. Cần kiểm tra ổ đĩa ngay.'),
    !closed &&
      free >= NO_ROOM &&
      free < LITTLE_ROOM &&
      `Ổ đĩa máy chủ chỉ còn ${size(free)}. Xoá bớt tệp trên máy chủ hoặc thêm ổ đĩa trước khi đầy.`,
    damaged &&
      `Tệp dữ liệu ${damaged} trên máy chủ bị hỏng, một số danh sách không đọc được. Cần khôi phục từ bản sao. ${last}`,
    !damaged && old && `Không sao lưu được dữ liệu. ${last}`,
    behind > 5 * 60_000 &&
      `Đồng hồ máy chủ và dữ liệu đã lưu lệch nhau ${hours(behind)} giờ. Cần kiểm tra giờ của máy chủ.`,
    state.doubt &&
      `Máy chủ không ghi gì từ ${showDayTime(state.doubt.before)} đến ${showDayTime(state.doubt.since)}. Nếu máy chủ không tắt lâu như vậy thì đồng hồ sai: chỉnh lại ngay. Việc tự chạy tạm dừng đến ${showDayTime(state.doubt.until)}.`,
  ].filter((one) => typeof one === 'string')
}

const ended = ({ name, startedAt, endedAt, error }: State['jobs'][number]) =>
  `${name}: ${endedAt ? showDayTime(startedAt) : 'chưa đến giờ'}${error ? `, lỗi: ${error}` : ''}`

/** The whole state, for the administrators' notices. */
export function describeState(state: State): string {
  const { free, copy, jobs, now } = state
  const lines = [
    ...troublesOf(state),
    `Ổ đĩa còn ${size(free)}.`,
    copy
      ? `Bản sao gần nhất: ${showDayTime(copy.at)}. Ảnh và tệp: ${size(copy.files)}, 30 ngày qua thêm ${size(copy.newFiles)}.`
      : 'Chưa có bản sao nào.',
    `Giờ máy chủ: ${showDayTime(now)}.`,
    'Việc tự chạy, lần gần nhất:',
    ...jobs.map(ended),
  ]
  return lines.join('\n')
}

/** For the terminal. */
export function stateSummary({ free, closed, copy, jobs, now, behind, doubt }: State): string[] {
  const gigabytes = (bytes: number) => `${(bytes / 1e9).toFixed(1)} GB`
  const failed = jobs.filter(({ error }) => error)
  const latest = Math.max(0, ...jobs.map(({ endedAt }) => endedAt?.getTime() ?? 0))
  return [
    `Disk: ${gigabytes(free)} free${closed ? ', BUT NOTHING CAN BE WRITTEN' : free < LITTLE_ROOM ? ', WHICH IS LITTLE' : ''}`,
    copy
      ? `Last copy: ${showDayTime(copy.at)}; photos and files ${gigabytes(copy.files)}, ${gigabytes(copy.newFiles)} of them from the last 30 days`
      : 'Last copy: none yet; one is made every night',
    `Timed work: ${jobs.length} jobs, the last one ${latest ? showDayTime(new Date(latest)) : 'not yet due'}${failed.map(({ name, error }) => `; ${name} failed (${error})`).join('')}`,
    `Clock: ${showDayTime(now)} in Vietnam${behind > 5 * 60_000 ? `, ${Math.round(behind / 60_000)} MINUTES BEHIND THE NEWEST RECORD: check it` : ''}${doubt ? `; NOTHING WAS STORED FROM ${showDayTime(doubt.before)} TO ${showDayTime(doubt.since)}: if the server was not off, the clock is wrong. Timed work waits until ${showDayTime(doubt.until)}` : ''}`,
  ]
}
