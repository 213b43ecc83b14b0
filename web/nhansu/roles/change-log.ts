// The log of changed rights: its words, the latest entries, and the whole list.
import { html } from 'lit-html'
import { dataTable } from '#components/tables/data-table'
import { PERMISSION_LOG, type RightsAction, type RightsChange } from '#records/rights'
import { showDayTime } from '#utils/dates'
import { collection, db, getDocsFromServer, limit, orderBy, query } from '#utils/db'
import { appChoices, appName, roleName } from './page'

const labels: Record<RightsAction, string> = {
  GRANT_ROLE: '➕ Cấp',
  REVOKE_ROLE: '➖ Thu hồi',
  MODIFY_CUSTOM: '✏️ Sửa',
  CREATE_ROLE: '🎭 Tạo vai trò',
  UPDATE_ROLE: '🎭 Sửa vai trò',
  DELETE_ROLE: '🗑️ Xóa vai trò',
}
/**
 * The action comes from stored data, so one without a label here is shown by its code.
 */
export const actionLabel = (action: RightsAction) => labels[action] ?? action

/**
 * Sorted newest first before the limit applies, so the limit cuts off the oldest. Reading from the
 * server passes by the local cache, which could lack changes made elsewhere.
 */
export async function readChanges(count: number) {
  const newest = query(collection(db, PERMISSION_LOG), orderBy('timestamp', 'desc'), limit(count))
  const { docs } = await getDocsFromServer(newest)
  return docs.map((one) => {
    const change = one.data() as RightsChange
    // The empty target lets `target` below destructure it without a check. The id comes last, so
    // the document's own id wins over a stored field of that name.
    return { ...change, target: change.target ?? {}, id: one.id } // older ones name nobody
  })
}

/**
 * A person's name goes first, then the role's name, then its bare id; an entry with none of them
 * gives an empty cell.
 */
const target = ({ target: { userName, roleName: role, roleId } }: RightsChange) => userName || role || roleId || ''
/**
 * Makes a column format for one side of the change. It ignores the cell's value and reads the row,
 * because a role's name depends on the application. A missing list gives ''.
 */
const roles =
  (names: 'before' | 'after') =>
  (_: unknown, { appId, changes }: RightsChange) =>
    (changes?.[names] ?? []).map((role) => roleName(appId, role)).join(', ')

/**
 * One table for the module: `loadChangeLog` fills it and `changeLog` draws the same one.
 */
const table = dataTable<RightsChange>({
  searchPlaceholder: 'Tìm người, vai trò…',
  emptyText: 'Chưa có thay đổi nào',
  showExport: true,
  exportFileName: 'Nhat-ky-phan-quyen',
  filters: [{ key: 'appId', label: 'Ứng dụng', options: () => [{ value: '', label: 'Tất cả app' }, ...appChoices()] }],
  columns: [
    { key: 'timestamp', header: 'Thời gian', format: showDayTime, sortable: true },
    { key: 'action', header: 'Việc', format: actionLabel, phone: 'first' },
    { key: 'appId', header: 'Ứng dụng', format: appName, phone: 'bare' },
    { key: 'target', header: 'Người / vai trò', format: (_, row) => target(row), searchable: true, phone: 'bare' },
    { key: 'changes.before', header: 'Trước', format: roles('before') },
    { key: 'changes.after', header: 'Sau', format: roles('after') },
    { key: 'actor.name', header: 'Người thực hiện', searchable: true },
  ],
})

/**
 * Older entries than the newest 500 do not reach the table.
 */
export const loadChangeLog = () => table.load(() => readChanges(500))
export const changeLog = () => html`<div class="card card-body">${table.view()}</div>`
