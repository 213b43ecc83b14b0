// The templates of procurement documents are kept as text and served as Word files.
import type { Plugin } from 'vite'
import { templateFile, templateKeys } from '#hosomuasam/templates/index'

const DOCX = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'

export const wordTemplates = (): Plugin => ({
  name: 'word-templates',
  configureServer(server) {
    server.middlewares.use((request, response, next) => {
      // `/khuon/hsms/abc.docx?v=1` gives the key `abc`; a query may follow, further folders may
      // not.
      const key = /^\/khuon\/hsms\/([\w-]+)\.docx(\?|$)/.exec(request.url ?? '')?.[1]
      // An unknown key goes on to the next handler, so `templateFile` is called for listed keys
      // alone.
      if (!key || !templateKeys.includes(key)) return next()
      response.writeHead(200, { 'content-type': DOCX, 'cache-control': 'no-cache' })
      response.end(templateFile(key))
    })
  },
  generateBundle() {
    // The build writes each template under the path that the development server answers, so one
    // link serves both.
    for (const key of templateKeys)
      this.emitFile({ type: 'asset', fileName: `khuon/hsms/${key}.docx`, source: templateFile(key) })
  },
})
