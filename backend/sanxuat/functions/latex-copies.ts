// A storage lot's copy for traceability, made anew by hand.
import { copyLot } from '#backend/sanxuat/jobs/latex-copies'
import { isFactoryAdmin, mayInFactory } from '#backend/sanxuat/rules/factory-rights'
import { askerOf, callable, FunctionError, only, sentText } from '#backend/functions/registry'

/**
 * Registers a call that copies one storage lot again, open to those who may edit `bon` in `lytam`.
 */
const keepers = only((ask) => mayInFactory(ask, 'lytam', 'edit', 'bon'), 'Bạn không có quyền sửa sổ bồn tồn trữ.')

callable('copyLatexLot', keepers, (call) => {
  // A returned text means the copy was refused; it becomes the caller's error message.
  const fault = copyLot(call.backend.documents, sentText(call.data.lot), isFactoryAdmin(askerOf(call)))
  if (fault) throw new FunctionError('FAILED_PRECONDITION', fault)
})
