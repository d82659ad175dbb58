/*
 * Renders one brief model in two forms: an HTML page with its style inline, and plain text for
 * mail. Both use the same count, money and day labels. Notice texts are escaped on their way into
 * the page; in the plain text their whitespace is folded instead.
 */
import { countOf } from '#shared/countOf.ts';
import { escapeHtml } from '#shared/escapeHtml.ts';
import type { BriefEntry, BriefModel } from './briefModel.ts';

const STYLE = `body{font:15px/1.5 system-ui,sans-serif;color:#1c1c1a;max-width:760px;margin:40px auto;padding:0 20px}
h1{font-size:24px;margin:0}a{color:inherit}p{margin:4px 0 0}
table{width:100%;border-collapse:collapse;margin:24px 0}
th,td{padding:12px 8px;border-bottom:1px solid #ddd;text-align:left;vertical-align:top;overflow-wrap:anywhere}
th,.meta,footer{font-size:13px;color:#666}
.number{text-align:right;white-space:nowrap;font-variant-numeric:tabular-nums}
@media print{body{max-width:none;margin:0}tr{break-inside:avoid}a{text-decoration:none}}`;

/** A build that names no site says only who made the brief. */
const productSite = () => process.env.TAVRIN_SITE_URL?.trim() || undefined;

/**
 * Drops false, null, undefined and empty strings, so callers can write optional parts as
 * conditions without stray separators.
 */
const joined = (parts: readonly (string | false | null | undefined)[], joint: string) =>
  parts.filter(Boolean).join(joint);

/**
 * Null gives false, which `joined` drops and the table turns into a dash. Zero gives "$0", a
 * non-empty string, and is shown.
 */
const money = (value: number | null) =>
  value !== null &&
  value.toLocaleString('en-US', { style: 'currency', currency: 'USD', maximumFractionDigits: 0 });

/**
 * Without a time zone the day is that of the machine that renders the brief.
 */
const dayLabel = (date: Date, timeZone?: string) =>
  date.toLocaleDateString('en-US', { dateStyle: 'medium', ...(timeZone && { timeZone }) });

/** The day that the buyer wrote, wherever the reader is. */
function deadlineLabel(deadline: string): string {
  // "2025-03-14T23:00:00-05:00" is cut to "2025-03-14", read as midnight UTC and shown in UTC as
  // Mar 14; the full instant would show Mar 15. Text without a leading date, or with an impossible
  // one, is shown as written.
  const day = new Date(/^\d{4}-\d\d-\d\d/.exec(deadline)?.[0] ?? Number.NaN);
  return Number.isNaN(day.getTime()) ? deadline : dayLabel(day, 'UTC');
}

const countLabel = ({ opportunities }: BriefModel) =>
  countOf(opportunities.length, 'opportunity', 'opportunities');

/**
 * Escapes the address only. `html` goes in as it is, so the caller must have escaped it.
 */
const link = (url: string, html: string) => `<a href="${escapeHtml(url)}">${html}</a>`;

function rowOf(entry: BriefEntry): string {
  const { title, url, fit, fitKind, confidence, deadline, rationale } = entry;
  // Only a partial entry says in words that its deadline is unknown; any other entry without one
  // shows just the dash.
  const isPartial = confidence === 'partial';
  const meta = [
    fitKind === 'product' && 'Product fit',
    isPartial && 'Source details unconfirmed',
    isPartial && !deadline && 'Deadline unknown',
    entry.agency,
    entry.solicitationNumber,
    entry.setAside,
    entry.stageLabel,
  ];
  const name = `<strong>${escapeHtml(title)}</strong>`;
  return `<tr>
<td class="number">${fit ?? '—'}</td>
<td>${url ? link(url, name) : name}<p class="meta">${escapeHtml(joined(meta, ' · '))}</p>${rationale ? `<p>${escapeHtml(rationale)}</p>` : ''}</td>
<td class="number">${money(entry.value) || '—'}</td>
<td class="number">${deadline ? escapeHtml(deadlineLabel(deadline)) : '—'}</td>
</tr>`;
}

/** A file that needs nothing beside it. */
export function renderRfpBrief(model: BriefModel): string {
  // Both labels are escaped once here because the template below inserts them several times as
  // they are.
  const [scope, preparedFor] = [model.scopeLabel, model.preparedFor].map(escapeHtml);
  const date = dayLabel(model.generatedAt);
  const site = productSite();
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${scope} — ${preparedFor}</title>
<style>${STYLE}</style>
</head>
<body>
<h1>${scope}</h1>
<p class="meta">${countLabel(model)} · ${preparedFor} · ${date}</p>
<table>
<thead><tr><th class="number">Fit</th><th>Opportunity</th><th class="number">Est. value</th><th class="number">Due</th></tr></thead>
<tbody>
${model.opportunities.map(rowOf).join('\n')}
</tbody>
</table>
<footer>${joined([`Prepared by Tavrin for ${preparedFor}`, date, site && link(site, escapeHtml(site))], ' · ')}</footer>
</body>
</html>
`;
}

function linesOf({ title, agency, url, fit, fitKind, confidence, deadline, value }: BriefEntry): string[] {
  const isPartial = confidence === 'partial';
  // Gives, for example, "87 product fit; details unconfirmed". The parts bring their own spacing,
  // hence the empty joint. String() keeps a fit of 0 from being dropped as falsy; for a null fit
  // the whole mark is replaced by a dash.
  const mark = joined(
    [String(fit), fitKind === 'product' && ' product fit', isPartial && '; details unconfirmed'],
    '',
  );
  const due = deadline ? `due ${deadlineLabel(deadline)}` : isPartial && 'deadline unknown';
  const line = joined(
    [`[${fit === null ? '—' : mark}]`, title, agency && `(${agency})`, money(value), due],
    ' ',
  );
  // A stranger wrote the title, and gets no line of their own.
  return [`- ${line.replace(/\s+/g, ' ')}`, ...(url ? [`  ${url}`] : [])];
}

/**
 * The blank lines are empty strings, so the outer list needs a plain join; `joined` would drop
 * them.
 */
export const renderRfpBriefText = (model: BriefModel): string =>
  [
    `${model.scopeLabel} — ${model.preparedFor}`,
    `${countLabel(model)} · ${dayLabel(model.generatedAt)}`,
    '',
    ...model.opportunities.flatMap(linesOf),
    '',
    joined(['Prepared by Tavrin', productSite()], ' · '),
  ].join('\n');
