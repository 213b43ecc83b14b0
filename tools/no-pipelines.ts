// The documents' SDK brings an engine for pipeline queries, which no page asks: a tenth of each page's first scripts. Here its
// client learns that no query is one, and the build leaves the engine out.
import type { Plugin } from 'vite'

/** By the SDK's own names: the questions whether something is a pipeline, and what only pipelines reach. */
const questions = [
  /(?<!function )__PRIVATE_(?:isPipeline|targetIsPipelineTarget)\([\w.]+(?:\[0\]|\([\w.]+\)\.target)?\)/g,
  /[\w.]+ instanceof (?:CorePipeline|__PRIVATE_RealtimePipeline)\b/g,
]
const answers = ['getDocumentsMatchingPipeline', 'getOverlaysForPipeline', 'function __PRIVATE_fromPipelineTarget']

export const noPipelines = (): Plugin => ({
  name: 'no-pipelines',
  apply: 'build',
  transform: {
    filter: { id: /@firebase[\\/]firestore[\\/]dist[\\/]common-\w+\.esm\.js$/ },
    handler(code) {
      const replace = (from: string, what: RegExp, by: string) => {
        const to = from.replace(what, by)
        if (to === from) this.error(`The documents' SDK no longer has ${what}: see tools/no-pipelines.ts`)
        return to
      }
      const never = `$& throw new Error('Pipeline queries are not part of this build');`
      const asked = questions.reduce((text, question) => replace(text, question, 'false'), code)
      const heads = answers.map((name) => new RegExp(`(?<!\\.)${name}\\([\\w, ]*\\) \\{`))
      return { code: heads.reduce((text, head) => replace(text, head, never), asked), map: null }
    },
  },
})
