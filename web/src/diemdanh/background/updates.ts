import { watchBuild } from '#components/page/build-check'

watchBuild()
