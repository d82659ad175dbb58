/*
 * Wraps rendered HTML in a complete message document and builds the signature block that goes at
 * its end. `emailDocument` puts header band, content and footer into one column of at most 640
 * pixels and sets the hidden preview text before it. The caller appends the result of
 * `signatureHtml` to `html` first, as the document does not sign by itself. `html` and
 * `footerHtml` are inserted as markup and must arrive escaped, while header, preheader and
 * identity are raw text that is escaped here.
 */
import { TAVRIN_MARK_CID } from '#shared/email/brandMark.ts';
import { escapeHtml } from '#shared/escapeHtml.ts';
import { FONT, layoutTable, MUTED, RULE, TEXT } from './theme.ts';

/**
 * Holds raw text; escaping it beforehand would show the references in the signature.
 */
export interface EmailIdentity {
  name: string;
  title: string;
  /** Follows the title in the signature block. */
  note?: string | undefined;
}

/**
 * Optional parts that are missing or empty leave no element behind, so no stray rule or gap is
 * drawn.
 */
export interface EmailContent {
  html: string;
  header?: { left: string; right?: string | undefined } | undefined;
  footerHtml?: string | undefined;
  /** What an inbox shows as the preview; no reader sees it in the message. */
  preheader?: string | undefined;
}

/**
 * Desktop Outlook reads what is inside such a conditional comment, and other readers skip it as an
 * ordinary comment.
 */
const forOutlook = (html: string) => `<!--[if mso]>${html}<![endif]-->`;

/**
 * Hides the text in several ways at once, because mail readers differ in which of these properties
 * they honour; `mso-hide` is the one meant for Outlook.
 */
const HIDDEN =
  'display:none;font-size:1px;line-height:1px;max-height:0;max-width:0;opacity:0;color:transparent;overflow:hidden;mso-hide:all';

export function emailDocument({ html, header, footerHtml, preheader }: EmailContent): string {
  const footerStyle = `margin-top:22px;padding-top:12px;border-top:1px solid ${RULE};font-size:12px;line-height:1.5;color:${MUTED}`;
  // The Outlook table is opened and closed by two separate comments around the `div`. They must
  // stay a pair in this order, or Outlook alone would get a broken table.
  const cell = [
    '<td align="left" style="padding:4px 0">',
    // Outlook knows no max-width.
    forOutlook('<table role="presentation" width="640" cellpadding="0" cellspacing="0" border="0"><tr><td>'),
    `<div style="max-width:640px;font-family:${FONT};font-size:15px;line-height:1.55;color:${TEXT};word-break:break-word">`,
    header ? headerBand(header) : '',
    html,
    footerHtml ? `<div style="${footerStyle}">${footerHtml}</div>` : '',
    '</div>',
    forOutlook('</td></tr></table>'),
    '</td>',
  ];
  // The preheader comes first in the body because an inbox takes its preview from the first text
  // it finds. The layout table follows with everything a reader sees.
  return [
    '<!DOCTYPE html>',
    '<html lang="en" xmlns:v="urn:schemas-microsoft-com:vml" xmlns:o="urn:schemas-microsoft-com:office:office">',
    '<head>',
    '<meta charset="utf-8">',
    '<meta name="viewport" content="width=device-width, initial-scale=1">',
    '<meta name="color-scheme" content="light dark">',
    '<meta name="supported-color-schemes" content="light dark">',
    forOutlook(
      '<xml><o:OfficeDocumentSettings><o:PixelsPerInch>96</o:PixelsPerInch></o:OfficeDocumentSettings></xml>',
    ),
    '</head>',
    // A reader that takes the dark scheme at its word would put the dark ink on its own dark ground.
    '<body style="margin:0;background:#ffffff">',
    preheader ? `<div style="${HIDDEN}">${escapeHtml(preheader)}</div>` : '',
    layoutTable(cell.join(''), 'margin:0'),
    '</body>',
    '</html>',
  ].join('\n');
}

/**
 * Without a right-hand text its cell is left out altogether. The line below belongs to the table,
 * so it runs under both cells.
 */
function headerBand({ left, right }: NonNullable<EmailContent['header']>): string {
  const leftCell = `<td valign="bottom" style="padding:0 0 8px;font-size:13px;font-weight:bold;letter-spacing:1px;color:${TEXT}">${escapeHtml(left)}</td>`;
  const rightCell = right
    ? `<td valign="bottom" align="right" style="padding:0 0 8px;font-size:12px;color:${MUTED}">${escapeHtml(right)}</td>`
    : '';
  return layoutTable(leftCell + rightCell, `margin:0 0 18px;border-bottom:1px solid ${RULE}`);
}

/** The message gets the mark as a part of its own only when it finds the image's source written just so. */
export function signatureHtml({ name, title, note }: EmailIdentity, signOff: string): string {
  // Size is given as attributes as well, since not all readers take it from styles. The font size
  // and colour on the image apply to its alternative text, which shows while images are blocked. A
  // note joins the title after a middle dot, as in 'Buyer · note'.
  const cells = [
    '<td width="40" valign="middle">',
    `<img src="cid:${TAVRIN_MARK_CID}" width="40" height="40" alt="Tavrin" style="display:block;border:0;font-size:11px;color:${MUTED}">`,
    '</td><td valign="middle" style="padding-left:12px;line-height:1.35">',
    `<div style="font-size:15px;font-weight:bold;color:${TEXT}">${escapeHtml(name)}</div>`,
    `<div style="font-size:13px;color:${MUTED}">${escapeHtml(note ? `${title} · ${note}` : title)}</div>`,
    '</td>',
  ];
  const block = layoutTable(cells.join(''), 'margin:10px 0 0', '');
  // The sign-off stands above the table as a paragraph of its own, so the image lines up with name
  // and title only.
  return `<p style="margin:20px 0 0">${escapeHtml(signOff)}</p>${block}`;
}
