// Page-wide names: tabs, messages, progress and formats.
import { goToTab } from '#components/page/frame'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { callAI, loadAIConfig } from '#kiemsoatvanban/ai'
import {
  hideAnalysisProgress,
  showAnalysisProgress,
  updateAnalysisBatch,
  updateAnalysisStep,
} from '#kiemsoatvanban/analysis-progress'
import {
  buildSearchUrl,
  convertDatesInText,
  escapeAttr,
  escapeHtml,
  escapeHtmlSimple,
  formatDateVN,
  formatFileSize,
  safeUrl,
} from '#kiemsoatvanban/core/format'
import { goBackToResults, hideBackToResultsBtn, showBackToResultsBtn } from '#kiemsoatvanban/marks'
import { copyText, hideLoading, showCustomConfirm, showLoading } from '#kiemsoatvanban/ui'
import { publish } from '#utils/modules'
import type { MessageType } from '#utils/notify'

// The wrapper accepts a message of any type and fills in `info` when the caller gives no type. It
// is published apart from the group below because it alone passes `instead`.
publish({ showToast: (message: unknown, type: MessageType = 'info') => showToast(message, type) }, 'instead')
// The three `_render` names all lead to the same `redraw`: calling any of them draws the screens
// from their current state instead of one part.
publish({
  _renderKsvbUser: redraw,
  _renderApSteps: redraw,
  _renderApBatches: redraw,
  // Passes on the key alone, so further arguments from a caller do not reach `goToTab`.
  switchTab: (key: string) => goToTab(key),
  showBackToResultsBtn,
  hideBackToResultsBtn,
  goBackToResults,
  showCustomConfirm,
  showLoading,
  hideLoading,
  showAnalysisProgress,
  updateAnalysisStep,
  updateAnalysisBatch,
  hideAnalysisProgress,
  formatFileSize,
  escapeHtml,
  escapeAttr,
  safeUrl,
  escapeHtmlSimple,
  formatDateVN,
  convertDatesInText,
  copyText,
  buildSearchUrl,
  loadAIConfig,
  callAI,
})
