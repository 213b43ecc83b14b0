// Two people in one field of a record: the later one is told before anything of the other's is written over.

export class FieldConflict extends Error {
  /** What stands in these fields now, as it is stored. */
  constructor(readonly now: Record<string, unknown>) {
    super('Người khác vừa đổi cùng ô với bạn nên chưa lưu. Bấm Lưu lần nữa nếu giá trị của bạn mới đúng.')
  }
}
