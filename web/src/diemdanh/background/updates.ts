import { watchBuild } from '#components/build-check'

watchBuild()
