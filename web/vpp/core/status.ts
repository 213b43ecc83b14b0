// An order's status as a look, for lists and badges.

/** To its requester, who sends a corrected copy: the order itself is not changed any more, and wants nothing. */
export const isSentBack = (status?: string) => status?.toLowerCase() === 'cần chỉnh sửa'

/** The classes by which lists and statistics tell the states apart. */
export function getStatusClass(status?: string) {
  const text = (status ?? '').toLowerCase()
  if (!text) return ''
  const kind =
    text.includes('chờ') || text === 'cần chỉnh sửa'
      ? ' order-status-pending'
      : text === 'đã nhận' || text === 'hoàn thành' || text.includes('xuất kho')
        ? ' order-status-issued'
        : text.includes('từ chối') || text === 'bị trả lại'
          ? ' order-status-rejected'
          : text.includes('duyệt')
            ? ' order-status-approved'
            : ''
  return `order-card-status${kind}`
}

const looks: Record<string, string> = { pending: 'warn', issued: 'ok', rejected: 'bad', approved: 'info' }
/** The same as a badge of the suite: `warn`, `ok`, `bad`, `info` or nothing. */
export function statusLook(status = '') {
  let look = known.get(status)
  if (look === undefined)
    known.set(status, (look = looks[getStatusClass(status).split('order-status-')[1] ?? ''] ?? ''))
  return look
}
/** Asked of all orders of ten years, which have a dozen states. */
const known = new Map<string, string>()
