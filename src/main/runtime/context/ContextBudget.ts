const MARKER = '\n… (truncated for context budget)';

/** Shares out the characters of one prompt among its layers. */
export class ContextBudget {
  readonly total: number;
  used = 0;

  constructor(total: number) {
    this.total = total;
  }

  get remaining(): number {
    return Math.max(0, this.total - this.used);
  }

  /** The content, or as much of its start as the layer and the prompt have room for, at whole lines if it can be. */
  fit(content: string, layerCap: number): string {
    const cap = Math.min(layerCap, this.remaining);
    if (content.length > cap && cap <= 0) return '';
    const granted = content.length <= cap ? content : cutAtLine(content.slice(0, cap)) + MARKER;
    this.used += granted.length;
    return granted;
  }
}

/** No line is left half, unless that would cost more than half of the text. */
function cutAtLine(text: string): string {
  const end = text.lastIndexOf('\n');
  return end > text.length / 2 ? text.slice(0, end) : text;
}
