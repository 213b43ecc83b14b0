// The foot of printed forms of several sheets: "Trang 2/3". What lies in a file shows by itself that it is whole.

/** For a printed page's own styles; the browser leaves out its own foot then. */
export const PAGE_NUMBERS = `@page { @bottom-right { content: 'Trang ' counter(page) '/' counter(pages); font: 9pt 'Times New Roman', 'Liberation Serif', serif } }`
