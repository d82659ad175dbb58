export interface ApiAnswer {
  status: number;
  body: object;
}

/** A refusal in the form that every caller reads: `error` is a plain sentence for the owner. */
export function refuse(status: number, error: string): ApiAnswer {
  return { status, body: { error } };
}
