/** A PDF with one page for each list of lines. The lines hold no brackets or backslashes. */
export function plainPdf(pages: readonly (readonly string[])[]): Buffer<ArrayBuffer> {
  const font = '<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>';
  const objects = pages.flatMap((lines, index) => {
    const id = 3 + 2 * index;
    const text = `BT /F 10 Tf 12 TL 20 780 Td ${lines.map((line) => `(${line})'`).join(' ')} ET`;
    return [
      `${id} 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Resources${font}/Contents ${id + 1} 0 R>>endobj`,
      `${id + 1} 0 obj<</Length ${text.length}>>stream\n${text}\nendstream endobj`,
    ];
  });
  const kids = pages.map((_, index) => `${3 + 2 * index} 0 R`).join(' ');
  return Buffer.from(`%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[${kids}]/Count ${pages.length}>>endobj
${objects.join('\n')}
trailer<</Root 1 0 R>>`);
}
