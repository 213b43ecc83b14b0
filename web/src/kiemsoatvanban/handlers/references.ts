// Page-wide names: citations in the open document.
import { later, publish } from '#utils/modules'

// Makes the actions on citations callable by page-wide names. All of them go through `later`,
// grouped by the module whose import stands beside their names, so a function moved to another
// module has to move to that module's group here.
publish(later(() => import('#kiemsoatvanban/references/detect'), 'detectLegalReferences', 'updateRefStats'))
publish(
  later(
    () => import('#kiemsoatvanban/references/popup'),
    'showRefPopup',
    'closeRefPopup',
    'closeRefPopupHandler',
    'addRefToCSDL',
  ),
)
publish(later(() => import('#kiemsoatvanban/references/add'), 'addAllMissingToCSDL'))
publish(later(() => import('#kiemsoatvanban/references/missing'), 'addAllMissingReferencedVbs'))
publish(later(() => import('#kiemsoatvanban/references/highlight'), 'highlightIssueInDoc', 'highlightRegulationInDoc'))
publish(later(() => import('#kiemsoatvanban/references/overlay'), 'showComplianceOverlay'))
