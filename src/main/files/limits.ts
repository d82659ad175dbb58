export const MB = 1024 * 1024;

export const MAX_IMPORT_BYTES = 50 * MB;
/** Characters of extracted text that are kept: some 400 pages. */
export const MAX_TEXT_LENGTH = 1_000_000;
/** A longer text is a document, not a note. */
export const NOTE_MAX_CHARS = 2_000;

/** What the parts of one Office file may add up to once they are unpacked. */
export const MAX_UNPACKED_BYTES = 300 * MB;
export const MAX_PACKAGE_PARTS = 20_000;
/** Rows times columns of a workbook's sheets, empty cells included. */
export const MAX_WORKBOOK_CELLS = 10_000_000;
/** Characters that a deck's pictures may take in its content, where each use of a picture is a copy. */
export const MAX_DECK_PICTURE_CHARS = 70 * MB;

export const READ_TIMEOUT_MS = 180_000;
export const READ_HEAP_MB = 2048;
