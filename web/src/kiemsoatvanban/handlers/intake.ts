// Page-wide names: taking in a file, and its text.
import { later, publish } from '#utils/modules'

publish(
  later(
    () => import('#kiemsoatvanban/intake/file'),
    'handleFile',
    'removeFile',
    'extractText',
    'extractDocx',
    'extractPDF',
    'showOCROption',
  ),
)
publish(later(() => import('#kiemsoatvanban/intake/text-view'), 'displayDocument'))
publish(
  later(() => import('#kiemsoatvanban/intake/pdf-view'), 'renderPdfPages', 'switchViewerTab', 'findInOriginalPdf'),
)
