// What an order's requester reads on his phone when it was decided.

export type Decision = 'approved' | 'routed_to_ld' | 'rejected' | 'ready' | 'returned'

const next: Record<string, string> = {
  LĐĐV: ' Đang chờ cấp trên rà soát.',
  CVP: ' Đang chờ Lãnh đạo phê duyệt.',
  LĐ: ' Đơn đã được phê duyệt hoàn tất.',
}

export function decisionMessage(action: Decision, code: string, name: string, level: string, notes: string) {
  const order = `Đơn #${code} của bạn đã`
  const reason = notes ? ` Lý do: ${notes}` : ''
  const messages: Record<Decision, [title: string, body: string]> = {
    approved: ['✅ Đơn VPP đã được duyệt', `${order} được ${name} duyệt.${next[level] ?? ''}`],
    routed_to_ld: ['📤 Đơn VPP đã được trình Lãnh đạo', `${order} được ${name} rà soát và trình lên Lãnh đạo.`],
    rejected: ['❌ Đơn VPP bị từ chối', `${order} bị ${name} từ chối.${reason}`],
    ready: ['📦 Đơn VPP sẵn sàng nhận', `Đơn #${code} đã sẵn sàng. Vui lòng đến Văn Thư để nhận.`],
    returned: ['↩️ Đơn VPP được trả lại', `${order} được ${name} trả lại.${reason}`],
  }
  const [title, body] = messages[action]
  return { title, body }
}
