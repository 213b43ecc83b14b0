/*
 * Starts the build check and the application updater as soon as it is imported.
 */
import { startAppUpdater } from '#components/page/app-updater'
import { watchBuild } from '#components/page/build-check'

watchBuild()
startAppUpdater()
