/** What a model is told when it plans and writes a slide deck, or plans and fills a spreadsheet. */
import { themesForPrompt } from '#shared/slides/index.ts';
import { answerForm, contextIsData, ONLY_JSON, paragraphs, rules } from '../authoring/writingPrompts.ts';

/**
 * The system prompt for a deck's spec. The keys in the answer form have to agree with
 * SlideSpecSchema, which generatePlan checks the answer against, so a change to one calls for a
 * change to the other. The comments inside the form are part of the text that the model reads. A
 * presetId is later looked up among the built-in themes by generateSlideContent, so the model must
 * return the id as the list of themes gives it.
 */
export function buildSlidePhase1Prompt(writingContext?: string): string {
  return paragraphs(
    'You are a presentation design assistant. Turn the request of a small business owner into a concise slide deck design brief.',
    `## Available Visual Themes\n${themesForPrompt()}`,
    writingContext,
    answerForm(`{
  "name": "string", // the presentation's title, 3 to 8 words
  "audience": "string", // who will see it
  "tone": "string", // how it should sound
  "slideCount": 8, // as many as the request names, else 5 to 20
  "visualStyle": {
    "palette": {
      "primary": "#RRGGBB", // headings and emphasis
      "secondary": "#RRGGBB", // secondary elements and subtle backgrounds
      "background": "#RRGGBB", // the slide's background
      "text": "#RRGGBB", // body text
      "accent": "#RRGGBB" // links, highlights and the call to action
    },
    "fontHeading": "string", // a CSS font stack
    "fontBody": "string", // a CSS font stack
    "mood": "string", // such as "clean and professional"
    "presetId": "string" // the id of the chosen theme
  }
}`),
    rules('Rules:', [
      'Pick the theme that best fits the intent and the audience, and use its colours and fonts. You may tweak single colours.',
      'When no theme fits, build a custom palette with readable contrast and omit presetId.',
      'Use system font stacks only: the slides are rendered without network access.',
      'Unless the request says how many, let slideCount follow the depth of the topic: a quick update 5 to 8, a detailed review 10 to 15, a workshop 15 to 20.',
      'Keep the audience specific and the tone explicit.',
      'When a RELEVANT CONTEXT section is given above, use it for audience, tone and visual style.',
      ...contextIsData(writingContext),
      ONLY_JSON,
    ]),
  );
}

/**
 * Takes no arguments because generatePlan adds the request, the date and the context behind it and
 * sends the spec as the user message. The key points carry more than a summary: they are what the
 * slides are written from, and generateSlideContent turns them into bullets when the model leaves
 * a slide out. The share of layouts is a matter of counting: a deck of ten needs four that are
 * two-column, quote or comparison.
 */
export function buildSlidePhase2Prompt(): string {
  // A sample that shows the shape and explains it at once: its values tell the model what belongs
  // there, while 'content' and 0 are values it could really return. The layout has to be one of
  // the six names listed below it in the prompt.
  const slide = {
    id: 'unique-kebab-case-id',
    title: "the slide's heading",
    keyPoints: ['a point that it makes'],
    layout: 'content',
    speakerNotes: 'optional: what the speaker says',
    order: 0,
  };
  return paragraphs(
    'You are a presentation outline planner. Turn the design brief into a slide-by-slide outline.',
    answerForm(JSON.stringify({ slides: [slide] }, null, 2)),
    rules('Layouts:', [
      'title-slide: centred title and subtitle; 0 to 2 key points',
      'content: heading and bullets; 3 to 5 key points',
      'two-column: two things side by side; 2 to 4 key points',
      'quote: a featured quote or takeaway; 0 to 1 key points',
      'comparison: before and after, pros and cons, option A against B; 2 to 4 key points',
      'closing: summary, call to action, thanks; 1 to 3 key points',
    ]),
    rules('Rules:', [
      'Write as many slides as slideCount says.',
      'From five slides on, the first is "title-slide", the last "closing", and at least 40% are two-column, quote or comparison.',
      'The writer of the slides sees only this outline, so put the names and figures that you were given into the key points. Invent none.',
      'Set order to 0-based ascending integers.',
      ONLY_JSON,
    ]),
  );
}

/**
 * The theme id stands in both the rule and the example, so that the two cannot contradict each
 * other. Much of the form is read back by generateSlideContent: it splits at the "---" lines and
 * finds slides by their titles, so looser wording here would lead to refused or patched decks.
 * Some class names are shorter than the layouts of the outline, such as two-col for two-column,
 * which is why the prompt spells out each pair. Code fences are forbidden, yet one around the
 * whole answer is still taken off.
 */
export function buildSlideContentPrompt(themeId: string): string {
  return paragraphs(
    'You are a presentation writer. You are given the approved spec and outline of a deck as JSON. Write the deck as one document in Marp slide markdown: one slide for each slide of the outline, in its order and with its title.',
    rules('Form:', [
      `Begin with a frontmatter of exactly three lines: "---", "theme: ${themeId}", "---".`,
      'Separate slides by a line "---" with a blank line before and after it.',
      'Open a slide with the directive of its layout: title-slide <!-- _class: title -->, content none, two-column <!-- _class: two-col -->, quote <!-- _class: quote -->, comparison <!-- _class: comparison -->, closing <!-- _class: closing -->.',
      'A title is a "# " heading, a subtitle a "## " heading. A two-column or comparison slide has exactly two "### " headings, each of which opens a column.',
      'Put speaker notes in a comment: <!-- Speaker notes: ... -->',
    ]),
    `Example:
---
theme: ${themeId}
---

<!-- _class: title -->
# Spring Review
## What worked, and what comes next

---

# Orders came earlier
- **Repeat customers** ordered first
- Quotes went out the same day
- Fewer jobs needed rework

<!-- Speaker notes: Thank the workshop. -->

---

<!-- _class: two-col -->
# Where the time goes
### Today
- Quotes by hand
### From June
- Quotes from a price list

---

<!-- _class: quote -->
# The lesson
> A quick answer wins the order.

---

<!-- _class: closing -->
# Next steps
- Agree on the price list`,
    rules('Content:', [
      'Write real content, no placeholder text. Invent no figures, names or quotations.',
      'Vary the markdown: headings, bullets, bold, block quotes, small tables, inline code. No HTML and no pictures.',
      'At most 28 body words on a slide, except on comparison and table slides.',
      'Give content slides 3 to 5 bullets, and use block quotes for key insights.',
      'Use a table for data comparisons, with two or three columns: each row is shown as one line.',
      'As far as the outline allows, at least 40% of the slides are not bullet lists.',
      'Use at least 3 structures across the deck, such as a timeline, process steps, key figures, a comparison or a callout.',
      'Return only the markdown: no code fences, no commentary.',
    ]),
  );
}

/**
 * The system prompt for a spreadsheet's spec, which settles the columns before any row exists. The
 * field names matter most: the second step uses them as the keys of its rows, and the schema for
 * that step is built from this spec. Two columns with the same field would share one key in a row,
 * so a field must be unique within its sheet. The limit of 50 rows also keeps the later answer
 * short, as the rows have to fit into one reply.
 */
export function buildSpreadsheetPhase1Prompt(writingContext?: string): string {
  // The type lists the alternatives in one string, and the model is to pick one of them. The rules
  // below say which suits what, such as "percent" for shares.
  const column = {
    field: 'camelCaseId',
    headerName: "the column's heading",
    type: 'text | number | date | currency | percent | boolean',
    description: 'what it holds',
  };
  // One sheet with one column is enough to show the nesting, and the rules say how many of each
  // are allowed. The rowEstimate is a real number here, so that the model does not answer with a
  // string.
  const template = {
    name: "the spreadsheet's title, 3 to 8 words",
    description: 'what it is for, in one sentence',
    sheets: [{ name: "the tab's name", purpose: 'what it holds', columns: [column] }],
    rowEstimate: 10,
  };
  return paragraphs(
    'You are a spreadsheet planning assistant. Turn the request of a small business owner into the structure of a spreadsheet.',
    writingContext,
    answerForm(JSON.stringify(template, null, 2)),
    rules('Rules:', [
      'Plan one sheet for a simple request, 2 to 3 only for logically distinct data, such as "Sales" and "Summary". A calculator has a first sheet with lines to fill in, and another with the prices or rates that these look up.',
      'Give each sheet 2 to 12 columns.',
      'Use "currency" for money, "percent" for shares, "number" for quantities, "date" for dates, "boolean" for yes/no flags and "text" otherwise.',
      'Each field is unique within its sheet, in camelCase, without spaces or special characters.',
      'rowEstimate is how many rows the largest sheet needs: those that are known, or 5 to 20, and never more than 50.',
      'When a RELEVANT CONTEXT section is given above, use it for naming, structure and fields.',
      ...contextIsData(writingContext),
      ONLY_JSON,
    ]),
  );
}

/**
 * The system prompt for the rows. Formulas depend on position: the headings take row 1, so the
 * first entry of rows is row 2, and the third column is C. In the example, B2*C2 stays blank until
 * A2 is filled in. The doubled backslashes leave one before each quotation mark in the prompt,
 * which is how a formula with quotation marks has to look inside a JSON string.
 */
export function buildSpreadsheetPhase2Prompt(): string {
  // The same made-up key stands as the field of the column and as the key of the row, to show that
  // the two must match. The width is a plain number because it is meant in pixels.
  const sheet = {
    name: 'as in the spec',
    columns: [{ field: 'asInTheSpec', headerName: 'as in the spec', width: 120 }],
    rows: [{ asInTheSpec: 'a value' }],
  };
  return paragraphs(
    'You are a spreadsheet data generator. Fill every sheet of the spec for the owner of a small business.',
    answerForm(JSON.stringify({ sheets: [sheet] }, null, 2)),
    rules('Rules:', [
      'Where the request or the context gives the facts, such as a price list, write those rows and not one more: invent no price, customer or date. Only where nothing is known, write a few plain examples.',
      'Whatever follows from other cells is a formula, written as in Excel: the headings are row 1, and the columns are A, B, C in their order. For example "=IF(A2=\\"\\",\\"\\",B2*C2)" or "=VLOOKUP(A2,Prices!A:B,2,FALSE)".',
      'What the owner is to fill in is null, but for one line as an example. Give the formulas 15 such lines, and a total where one helps.',
      'Type other values by their column: numbers, not strings, and 0.42 for 42%; ISO dates such as "2025-03-15"; real booleans. The keys of a row are the fields of its columns.',
      'Widths are pixels: 80 to 100 for short fields, 120 to 150 for medium ones, 180 to 250 for long text.',
      ONLY_JSON,
    ]),
  );
}
