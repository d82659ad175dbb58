// The instructions of skills that steer Tavrin's own tools: markdown, as an agent reads them.

export const slideDecks = `## When to use
When the owner wants a presentation. Save it with the \`output\` tool as kind "artifact" with type "slides"; the owner can then edit it and export it to PowerPoint or PDF.

## Content format
Slide markdown. Slides are separated by a line of three hyphens with an empty line before and after it.

\`\`\`
# Spring offer
## What we plan for Lindner

---

# The garden costs you two days a month
- 16 hours of mowing and watering
- 3 weekends lost in May

<!-- notes: Ask how they feel about it before going on. -->
\`\`\`

- \`#\` is the slide's title, \`##\` its subtitle, list items are its bullets.
- The first slide is the title slide, the last one closes.
- Speaker notes stand in a comment that begins with "notes:".
- One image at most for each slide, with an address that really exists.

## Rules
1. Write the titles first. Read alone, in order, they must tell the whole story. A title is a statement, not a topic: "Sales doubled in May", not "Sales".
2. One idea for each slide, up to five bullets, up to twelve words each. What has to be explained goes in the notes.
3. Ten slides are enough for twenty minutes.
4. Every number names its source, on the slide or in its notes.
5. The last slide says what the audience should do.`;

/**
 * The kind and type named here are what the agent passes to the output tool, so they must stay in
 * step with what that tool accepts. Page layout is left to the export, which is why HTML and page
 * numbers are ruled out. An existing document is changed in place, because a copy under a new name
 * would leave two versions to keep apart. A Word file of the owner's is the exception to writing
 * markdown: it is edited as a file, or its layout would be lost. Backticks are escaped, as a bare
 * one would end the string.
 */
export const businessDocuments = `## When to use
When the result is a text to keep, print or send: a letter, a report, a concept, a manual. Save it with the \`output\` tool as kind "artifact" with type "document"; the owner can then edit it and export it to Word or PDF.

## Content format
Markdown. Use one \`#\` title, \`##\` for sections, tables for anything with columns, numbered lists for steps. No HTML and no page numbers: the export sets the page.

## Steps
1. Name reader and purpose in one sentence. Leave out whatever does not serve it.
2. For more than two pages, show the owner the outline first.
3. Begin with the result. Background comes after it.
4. Take facts from the workspace and name where they come from. Mark what is open as **[to confirm: …]**.
5. Use the same word for the same thing throughout.

## Changing a document that exists
Change only what was asked for, and keep its headings, numbering and terms. Do not save a second copy under a new name. For a Word file of the owner's, edit the file itself, so that its layout stays.

## Before saving
Read the headings alone: do they tell what the document says? Check names, dates and sums against their source.`;

/**
 * The sample shows how formulas count. Cost is the second column, hence B, and Rent and Power are
 * rows 1 and 2, so SUM(B1:B2) gives 900 + 120 = 1020 in row 3. Counting the header as a row, as is
 * usual in spreadsheet programs, would lead to B2:B3, which leaves out the rent and takes in the
 * total itself. The keys of each row have to match a column's field exactly. The sample is read as
 * a pattern, so any change to it must remain valid JSON with correct references.
 */
export const spreadsheets = `## When to use
When the owner needs a table to calculate with, filter or keep up to date. Save it with the \`output\` tool as kind "artifact" with type "spreadsheet". For a few rows that are only to be read, a table in the answer is better.

## Content format
JSON with a list of sheets. Every column has a \`field\`, and every row holds its cells under these fields.

\`\`\`
{"activeSheet": 0, "sheets": [{"name": "Costs",
  "columns": [
    {"field": "item", "headerName": "Item", "width": 200, "type": "text"},
    {"field": "cost", "headerName": "Cost", "width": 120, "type": "currency"}],
  "rows": [
    {"item": "Rent", "cost": 900},
    {"item": "Power", "cost": 120},
    {"item": "Total", "cost": {"formula": "=SUM(B1:B2)", "value": null}}]}]}
\`\`\`

Formulas name cells by the position of the column (A, B, …) and the number of the row. The header is not a row: the first record is row 1.

## Rules
1. One kind of thing for each row, one kind of value for each column. No merged cells and no empty rows for looks.
2. Numbers are numbers: no currency signs, no separators of thousands. Dates as YYYY-MM-DD.
3. Calculate with formulas, so that the owner can change the inputs. Put assumptions in cells of their own and name them.
4. Raw data on one sheet, summaries on another.
5. Check every total by another way before saving, with \`run_code\` if it is available.`;

/**
 * The sample is a function body, so without its return statement the result would be undefined.
 * With paid rows of 19.99 and 5.50 and an unpaid one of 100, it returns a count of 2 and a total
 * of 25.49. Rounding once matters: three amounts of 1.004 sum to 3.012 and round to 3.01, while
 * rounding each first gives 3.00. The helper names are a promise to the agent, which writes code
 * from this list; a name that utils does not have would make that code fail when it is called.
 */
export const calculations = `## When to use
Whenever an answer depends on arithmetic, dates, sorting or counting over more than a few values. Use the \`run_code\` tool: figures worked out in the head are often wrong, and nobody notices.

## How it works
The code is the body of a JavaScript function. Data comes in as \`args\`, and the result must be returned.

\`\`\`
const paid = args.rows.filter((row) => row.paid);
return { count: paid.length, total: utils.roundTo(utils.sumBy(paid, (row) => row.amount), 2) };
\`\`\`

- There is no network, no file and no module to load. Fetch the data with other tools first and pass it in \`args\`.
- \`utils\` has \`formatDate\`, \`addDays\`, \`diffDays\`, \`startOfWeek\`, \`endOfWeek\`, \`groupBy\`, \`sortBy\`, \`sumBy\`, \`countBy\`, \`uniqBy\`, \`roundTo\` and \`parseCSV\`.

## Rules
1. Pass the data as it came. Do not retype it: that is where errors get in.
2. Return counts beside sums, and the rows that were left out with the reason. A total over half of the rows looks as good as the right one.
3. Round once, at the end.
4. Look at the result before using it: is its size plausible?
5. In the answer, say what was counted, over which period, and what was left out.`;
