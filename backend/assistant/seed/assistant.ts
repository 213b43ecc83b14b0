// The first words of the company's dictionary, which the assistant knows.
import { ASSISTANT_TERMS, type StoredTerm } from '#backend/assistant/records'
import type { SampleRecords } from '#backend/seed/index'

/**
 * The id becomes the end of the record's path, so it must be unique: of two equal ids only the
 * later entry would remain.
 */
const terms: [id: string, tu: string, giaiThich: string][] = [
  ['tsc', 'TSC', 'Tổng hàm lượng chất rắn của mủ nước, tính bằng phần trăm; đo tại điểm tiếp nhận.'],
  ['drc', 'DRC', 'Hàm lượng cao su khô của mủ, tính bằng phần trăm.'],
  ['quy-kho', 'quy khô', 'Khối lượng mủ tươi nhân với DRC: phần cao su khô có trong mủ.'],
  ['phan-cao', 'phần cạo', 'Số cây của một lô mà một công nhân cạo trong một phiên cạo.'],
]

/**
 * Builds the records anew at each call, keyed by path, with the time of the call in `luc`.
 */
export const sample = (): SampleRecords =>
  Object.fromEntries(
    terms.map(([id, tu, giaiThich]) => [
      `${ASSISTANT_TERMS}/${id}`,
      { tu, giaiThich, boi: 'Lê Minh Quản', luc: new Date() } satisfies StoredTerm,
    ]),
  )
