// What the administration does to other people's sign-in accounts.
import { SHORTEST_PASSWORD } from '#nhansu/constants'
import { adminsOnly, FunctionError, plain, text } from './registry'

/** A new password also ends a pause after wrong ones, and every session of the account. */
plain('hrSetUserPasswordHttp', adminsOnly, async (call) => {
  const uid = text(call.data.uid, 200)
  const password = typeof call.data.newPassword === 'string' ? call.data.newPassword : ''
  if (!uid) throw new FunctionError('INVALID_ARGUMENT', 'Thiếu tài khoản đích')
  if (password.length < SHORTEST_PASSWORD)
    throw new FunctionError('INVALID_ARGUMENT', `Mật khẩu ≥ ${SHORTEST_PASSWORD} ký tự`)
  if (!call.backend.identity.getUser(uid))
    throw new FunctionError('NOT_FOUND', 'Người này chưa có tài khoản đăng nhập.')
  await call.backend.identity.updateUser(uid, { password, lockedUntil: 0 })
  return { success: true }
})
