// A backup of the laboratory's samples, their results and their history, as a file of JSON.
import type { Tracking } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { reviveTimes } from '#chatluong/frame/device'
import { isUnsentId } from '#utils/lists/device-list'

export interface BackupLists {
  samples: SvrSample[]
  testsSVR: TestSheet[]
  sampTracking: Tracking[]
}
export type BackupList = keyof BackupLists
export const backupLists: readonly BackupList[] = ['samples', 'testsSVR', 'sampTracking']

export interface Backup extends BackupLists {
  _meta: { createdAt?: string; purpose?: string } | null
}

/** Throws what is wrong with it. Times become times again. */
export function readBackup(text: string): Backup {
  const file = JSON.parse(text) as Partial<Record<string, unknown>> | null
  if (!file || typeof file !== 'object') throw new Error('Không phải JSON object')
  if (!backupLists.some((name) => Array.isArray(file[name])))
    throw new Error('Thiếu cả 3 array: samples / testsSVR / sampTracking')
  const list = <Name extends BackupList>(name: Name) =>
    (Array.isArray(file[name]) ? reviveTimes(file[name]) : []) as BackupLists[Name]
  return {
    samples: list('samples'),
    testsSVR: list('testsSVR'),
    sampTracking: list('sampTracking'),
    _meta: (file._meta as Backup['_meta']) ?? null,
  }
}

/** Records of a file that have a place in the store: an id that is one, and no path. */
export const hasPlace = (record: unknown): record is { id: string } => {
  const { id } = (record ?? {}) as { id?: unknown }
  return typeof id === 'string' && !!id && !id.includes('/') && !isUnsentId(id)
}
