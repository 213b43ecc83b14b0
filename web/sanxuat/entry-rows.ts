// How the factory's entry tables behave: keys between the rows, and fields that belong to another shift.
import { lockRow, rowKeys } from '#components/forms/entry-sheet'
import { publish } from '#utils/modules'

/** Only the shift that owns a value may change it; a field that something else has locked stays locked. */
function lockForShift(field: HTMLInputElement | null | undefined, lock: boolean, shift?: string) {
  if (!field) return
  if (!lock && !field.dataset.shiftLock) return
  field.readOnly = lock
  if (lock) field.dataset.shiftLock = '1'
  else delete field.dataset.shiftLock
  Object.assign(
    field.style,
    lock
      ? { background: 'var(--k-idle-soft)', color: 'var(--k-quiet)', cursor: 'not-allowed' }
      : { background: '', color: '', cursor: '' },
  )
  field.title = lock ? `Dữ liệu ca ${shift || 'khác'} — chỉ ca đó (hoặc admin) mới sửa được` : ''
}

publish({
  /** Rolling start times, of one line record and of the sheet with several. */
  _cmNavKey: rowKeys('cmbd_'),
  _cmNavKey2: rowKeys('cmbd2_'),
  /** Counts of the crumbing table. */
  _thNavKey: rowKeys('thNum_'),
  _setTrolleyRowReadonly: lockRow,
  _syLockInput: lockForShift,
})
