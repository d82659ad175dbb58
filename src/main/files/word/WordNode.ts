/** What is used here of the reader's tree, for which it has no types. */
export interface WordNode {
  type: string;
  children?: WordNode[];
  value?: string;
  styleId?: string | null;
  styleName?: string | null;
  alignment?: string | null;
  numbering?: { isOrdered: boolean; level: string } | null;
  isBold?: boolean;
  isItalic?: boolean;
  isUnderline?: boolean;
  isStrikethrough?: boolean;
  highlight?: string | null;
  href?: string;
  breakType?: string;
  checked?: boolean;
  isHeader?: boolean;
  colSpan?: number;
  rowSpan?: number;
  altText?: string;
  contentType?: string;
  readAsBuffer?: () => Promise<Uint8Array>;
  notes?: { resolve: (reference: WordNode) => { body: WordNode[] } | null };
  /** How deep a paragraph stands in its list, whether that is a list here or only text. */
  listLevel?: number;
  /** The number of a list's item. */
  listNumber?: number;
}
