// Page-wide names: analyses and their cases.
import { later, publish } from '#utils/modules'

// The strings are names of exports in the module beside them; an export renamed there must be
// renamed here as well.
publish(later(() => import('#kiemsoatvanban/analysis/run'), 'runAIAnalysis', 'runOCRAndAnalysis'))
publish(
  later(
    () => import('#kiemsoatvanban/cases/save'),
    'saveAnalysis',
    'createNewCase',
    'addRoundToCase',
    'buildRoundData',
  ),
)
// The dialog has its own module, apart from the saving above, so each can be fetched without the
// other being named in the same import.
publish(
  later(
    () => import('#kiemsoatvanban/cases/save-dialog'),
    'openCaseSaveDialog',
    'closeCaseSaveDialog',
    'toggleCaseOption',
    'loadExistingCases',
    'confirmSaveToCase',
  ),
)
publish(later(() => import('#kiemsoatvanban/cases/banner'), 'showComparisonBanner'))
publish(later(() => import('#kiemsoatvanban/results/display'), 'displayResults'))
publish(later(() => import('#kiemsoatvanban/results/export'), 'exportPDF', 'exportExcel'))
// Covers both cases with their rounds and single legacy items, which have their own functions for
// loading and deleting.
publish(
  later(
    () => import('#kiemsoatvanban/cases/history'),
    'loadHistory',
    'openCaseDetail',
    'loadRoundResult',
    'loadLegacyItem',
    'approveCaseStatus',
    'deleteCase',
    'deleteLegacyItem',
  ),
)
