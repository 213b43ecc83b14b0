// Page-wide names: types of documents.
import { loadDocTypeSettings, refreshTypeDropdowns } from '#kiemsoatvanban/document-types/labels'
import { later, publish } from '#utils/modules'

// These two are published directly from a static import, so they are ready at once, while the
// manager's functions go through an import function.
publish({ loadDocTypeSettings, refreshTypeDropdowns })
publish(
  later(
    () => import('#kiemsoatvanban/document-types/manager'),
    'openDocTypeManager',
    'closeDocTypeManager',
    'switchTypeMgrTab',
    'renderTypeList',
    'updateTypeLabel',
    'addDocType',
    'removeDocType',
    'saveDocTypes',
  ),
)
