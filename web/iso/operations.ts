// What the screens of the field open from each other, and offer to the console; each file is loaded by the first call.
import { later, publish } from '#utils/modules'

export const { openDocDetail } = later(() => import('./detail/detail'), 'openDocDetail')
export const { openCreateDocModal, openEditDoc, openAttachmentsEditor } = later(
  () => import('./editor/editor'),
  'openCreateDocModal',
  'openEditDoc',
  'openAttachmentsEditor',
)
export const { openSignDocument } = later(() => import('./signing/sign-dialog'), 'openSignDocument')
export const { openUserSignatureModal } = later(() => import('./signing/signature'), 'openUserSignatureModal')
export const { openApiConfigModal } = later(() => import('./signing/settings'), 'openApiConfigModal')
export const { openNCRModal } = later(() => import('./nonconformities/ncr-dialog'), 'openNCRModal')
export const { openAuditExecute } = later(() => import('./audits/run-dialog'), 'openAuditExecute')
export const { openLabStatus } = later(() => import('./laboratory/status-dialog'), 'openLabStatus')
export const { openExternalStandards } = later(() => import('./standards/register'), 'openExternalStandards')
export const { quickAddExternalStandard } = later(() => import('./standards/form'), 'quickAddExternalStandard')

export const { openRecordModal, openRecordModalForAttachment } = later(
  () => import('./records/create/record-dialog'),
  'openRecordModal',
  'openRecordModalForAttachment',
)
export const { openRecordDetail } = later(() => import('./records/detail/detail'), 'openRecordDetail')
export const { viewOnlineRecord } = later(() => import('./records/form/record-view'), 'viewOnlineRecord')
export const { openTemplateManager } = later(() => import('./records/templates/manager'), 'openTemplateManager')
export const { openDispositionModal, cancelDisposition, deleteRecord } = later(
  () => import('./records/disposal/dialogs'),
  'openDispositionModal',
  'cancelDisposition',
  'deleteRecord',
)
export const { openRecordAuditModal } = later(() => import('./records/trail/dialog'), 'openRecordAuditModal')
export const { openUpdateRecordFileModal, openRecordVersionsHistory } = later(
  () => import('./records/versions/dialogs'),
  'openUpdateRecordFileModal',
  'openRecordVersionsHistory',
)
export const { printRecord } = later(() => import('./records/confirm/print'), 'printRecord')

publish({ openDocDetail, openCreateDocModal, openEditDoc, openAttachmentsEditor })
publish({ openSignDocument, openUserSignatureModal, openApiConfigModal })
publish({ openNCRModal, openAuditExecute, openLabStatus, openExternalStandards, quickAddExternalStandard })
publish({ openRecordModal, openRecordModalForAttachment, openRecordDetail, viewOnlineRecord, openTemplateManager })
publish({ openDispositionModal, cancelDisposition, deleteRecord, openRecordAuditModal })
publish({ openUpdateRecordFileModal, openRecordVersionsHistory, printRecord })
// Only by name.
publish(later(() => import('./detail/downloads'), 'downloadDocFile', 'downloadDocPdfWithWatermark'))
publish(
  later(
    () => import('./documents/revisions'),
    'openNewVersionModal',
    'openHistoricalVersionModal',
    'markExpired',
    'deleteDocument',
  ),
)
publish(later(() => import('./documents/reassign'), 'openReassignDoc'))
publish(later(() => import('./documents/step-actions'), 'openWfActionModal'))
publish(later(() => import('./detail/compare'), 'openVersionCompare'))
publish(
  later(
    () => import('./registry/folder-dialogs'),
    'openIsoMove',
    'createIsoFolder',
    'renameIsoFolder',
    'deleteIsoFolder',
    'autoFolderByPrefix',
  ),
)
publish(later(() => import('./registry/exports'), 'exportActiveListExcel', 'exportAllRegistry'))
publish(later(() => import('./laboratory/status-dialog'), 'exportLab17025Coverage'))
publish(later(() => import('./standards/form'), 'openExternalStandardForm'))
publish(later(() => import('./admin/audit-log'), 'openSystemAuditLog'))
publish(later(() => import('./admin/backup'), 'backupIsoData', 'restoreIsoData'))
publish(later(() => import('./records/templates/manager'), 'openTemplateDesigner'))
publish(later(() => import('./records/trail/download'), 'trackRecordDownload'))
publish(later(() => import('./records/confirm/confirm'), 'signRecordOnline'))
