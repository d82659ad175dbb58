/*
 * Reads the text of a PDF with unpdf, either all of it or its first pages alone. The whole reading
 * puts the pages in order, with blank lines between them, and after them the answers of a
 * filled-in form, taken from the pages' annotations; whatever fails on the way becomes a Refusal.
 * Reading the first pages leaves the answers out, but tells the total number of pages.
 */
import { extractText, getDocumentProxy } from 'unpdf';
import type { Extraction } from '../formats.ts';
import { Refusal } from '../refusals.ts';

export async function extractPdf(bytes: Buffer): Promise<Extraction> {
  try {
    const document = await getDocumentProxy(new Uint8Array(bytes), { verbosity: 0 });
    const { text: pages } = await extractText(document, { mergePages: false });
    const answers = await formAnswers(document);
    return { content: [...withEmptyPagesNamed(pages), answers].filter(Boolean).join('\n\n') };
  } catch (cause) {
    // pdf.js gives this name to its error for a missing or wrong password; every other failure
    // counts as damage.
    const isLocked = cause instanceof Error && cause.name === 'PasswordException';
    throw new Refusal(isLocked ? 'locked' : 'damaged', { cause });
  }
}

/** A scanned page among typed ones would be missed by nobody. A file without any text is refused as a whole. */
const withEmptyPagesNamed = (pages: string[]): string[] =>
  pages.some((page) => page.trim())
    ? pages.map((page, at) =>
        page.trim() ? page : `(Page ${at + 1} has no text that can be read: it is empty or scanned.)`,
      )
    : [];

/** What somebody has filled in stands beside the pages' text, not in it. */
async function formAnswers(document: Awaited<ReturnType<typeof getDocumentProxy>>): Promise<string> {
  // Without form fields there is no need to go through the pages a second time.
  if (!(await document.getFieldObjects())) return '';
  const lines: string[] = [];
  for (let number = 1; number <= document.numPages; number++) {
    const annotations = (await (await document.getPage(number)).getAnnotations()) as FormField[];
    lines.push(...annotations.flatMap((field) => answerOf(field) ?? []));
  }
  return lines.join('\n');
}

interface FormField {
  subtype?: string;
  fieldName?: string;
  /** What the form calls the field for those who cannot see it. */
  alternativeText?: string;
  fieldValue?: unknown;
  checkBox?: boolean;
  radioButton?: boolean;
  buttonValue?: string;
}

function answerOf(field: FormField): string | undefined {
  const { subtype, fieldName, alternativeText, fieldValue, checkBox, radioButton, buttonValue } = field;
  if (subtype !== 'Widget' || !fieldValue || fieldValue === 'Off') return undefined;
  // Each button of a radio group is an annotation of its own and carries the group's value, so
  // without this check the one choice would be listed once per button.
  if (radioButton && fieldValue !== buttonValue) return undefined;
  const value = Array.isArray(fieldValue) ? fieldValue.join(', ') : fieldValue;
  if (typeof value !== 'string' || !value.trim()) return undefined;
  // A ticked box holds the name of its state, such as Yes, so a plain yes stands for it.
  return `${alternativeText || fieldName || 'Answer'}: ${checkBox ? 'yes' : value.trim()}`;
}

/** The others are never opened. */
export async function firstPdfPages(
  bytes: Buffer,
  count: number,
): Promise<{ text: string; totalPages: number }> {
  // A failure here reaches the caller as it is, not as a Refusal.
  const document = await getDocumentProxy(new Uint8Array(bytes), { verbosity: 0 });
  const pages: string[] = [];
  for (let number = 1; number <= Math.min(count, document.numPages); number++) {
    const { items } = await (await document.getPage(number)).getTextContent();
    pages.push(items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join(''));
  }
  return { text: pages.join('\n\n'), totalPages: document.numPages };
}
