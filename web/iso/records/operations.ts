// What records offer to the rest of the page by name; each file is loaded by the first call.
import { later, publish } from '#utils/modules'

publish(later(() => import('./create/record-dialog'), 'openRecordModal', 'openRecordModalForAttachment'))
publish(later(() => import('./form/record-view'), 'viewOnlineRecord'))
publish(later(() => import('./templates/manager'), 'openTemplateManager', 'openTemplateDesigner'))
publish(later(() => import('./disposal/dialogs'), 'openDispositionModal', 'cancelDisposition', 'deleteRecord'))
publish(later(() => import('./trail/dialog'), 'openRecordAuditModal'))
publish(later(() => import('./trail/download'), 'trackRecordDownload'))
publish(later(() => import('./detail/detail'), 'openRecordDetail'))
publish(later(() => import('./versions/dialogs'), 'openUpdateRecordFileModal', 'openRecordVersionsHistory'))
publish(later(() => import('./confirm/confirm'), 'signRecordOnline'))
publish(later(() => import('./confirm/print'), 'printRecord'))

declare module '#utils/modules' {
  interface Modules {
    /** `approve` is for administrators. */
    openDispositionModal: (recordId: string, mode: 'request' | 'approve') => unknown
    cancelDisposition: (recordId: string) => unknown
    deleteRecord: (recordId: string) => unknown
    openRecordAuditModal: (recordId: string) => unknown
    /** Opens the file in a tab of its own and notes it in the record's trail. */
    trackRecordDownload: (recordId?: string, fileUrl?: string | null) => unknown
    openRecordDetail: (recordId: string) => unknown
    openUpdateRecordFileModal: (recordId: string) => unknown
    openRecordVersionsHistory: (recordId: string) => unknown
    signRecordOnline: (recordId: string) => unknown
    printRecord: (recordId: string) => unknown
    /** Draws the open detail again, `withPreview` also what it shows of the file or form. */
    renderRecordDetail: (withPreview?: boolean) => unknown
  }
}
