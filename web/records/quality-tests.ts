// `qualityTests`: the factory's own tests of samples from its batches. The laboratory's test sheets are others.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const QUALITY_TESTS = 'qualityTests'

export const sampleTypes: Record<string, string> = {
  raw: 'Nguyên liệu',
  semi: 'Bán thành phẩm',
  finished: 'Thành phẩm',
}

export interface QualityTest {
  testNo: string
  /** Midnight UTC of the day. */
  date: StoredDate
  batchId: string
  batchNo: string
  sampleType: string
  /** Every reading of one of the two sets in `sanxuat/quality/core/quality-readings`; null: not tested. */
  testResults: Record<string, number | null>
  /** The tester's verdict. */
  passed: boolean
  notes: string
  testedBy: string
  factory: string
  createdAt?: StoredDate
  createdBy?: string | null
  updatedAt?: StoredDate
  updatedBy?: string | null
}

export const QUALITY_TEST_FIELDS: Declaration<QualityTest> = {
  name: QUALITY_TESTS,
  holds: { date: { is: 'day', label: 'Ngày kiểm tra', from: '2010-01-01', ahead: 0 } },
}
