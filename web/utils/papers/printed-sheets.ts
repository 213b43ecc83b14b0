// What all printed forms keep to, however many sheets they take: numbered sheets ("Trang 2/3"; what lies in a file shows by
// itself that it is whole), no heading at the foot of a sheet, and nobody signs a sheet on which nothing else stands.

/** For a printed page's own styles; the browser leaves out its own foot then. Signatures stand in `.signs` or the footer. */
export const PRINT_STYLES = `@page { @bottom-right { content: 'Trang ' counter(page) '/' counter(pages); font: 9pt 'Times New Roman', 'Liberation Serif', serif } }
  h1, h2, h3, h4 { break-after: avoid } thead { display: table-header-group } tfoot { display: table-row-group } tr { break-inside: avoid }
  .signs, footer { break-before: avoid; break-inside: avoid }`
