// An order's status as a look, for lists and badges.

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
export const statusLook = (status?: string) => looks[getStatusClass(status).split('order-status-')[1] ?? ''] ?? ''
