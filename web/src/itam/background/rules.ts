// The rules by which computers are judged, for the console of the browser.
import { _cpuTier, configInfo, cpuYear, machineAgeInfo, osSupport } from '#itam/core/hardware'
import { _parsePatchDate } from '#itam/core/inventory'
import { _classifyLic, _licChannel, itamCrackSignals } from '#itam/core/licences'
import { _userApps, isSysApp } from '#itam/core/software'
import { itamCrackVerdict } from '#itam/core/verdict'
import { publish } from '#utils/modules'

publish({ isSysApp, _userApps, cpuYear, machineAgeInfo, _cpuTier, configInfo, osSupport, _parsePatchDate })
publish({ _licChannel, _classifyLic, itamCrackSignals, itamCrackVerdict })
