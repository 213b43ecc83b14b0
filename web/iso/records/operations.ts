// What records offer to the rest of the page by name; each file is loaded by the first call.
import { later, publish } from '#utils/modules'

publish(later(() => import('./create/record-dialog'), 'openRecordModal', 'openRecordModalForAttachment'))
publish(later(() => import('./form/record-view'), 'viewOnlineRecord'))
publish(later(() => import('./templates/manager'), 'openTemplateManager', 'openTemplateDesigner'))
