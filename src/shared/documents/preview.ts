export interface PreviewLine {
  kind: 'heading' | 'bullet' | 'paragraph' | 'row';
  text: string;
  /** Of a table row: its cells after the first. */
  value?: string;
}

/** What the small drawing of a document is made from. */
export type ArtifactPreview =
  | { kind: 'empty' }
  | { kind: 'text'; lines: PreviewLine[] }
  | { kind: 'sheet'; columns: string[]; rows: string[][]; sheets: string[] }
  | { kind: 'slides'; title: string | null; subtitle: string | null; count: number }
  | { kind: 'html'; title: string | null; lines: PreviewLine[] };
