/** A reply that waits for its yes, taken apart as it was put together by the room's own tool. */
export interface ReplyToSend {
  question: string;
  facts: [label: string, value: string][];
  words: string;
  note: string;
}

const REPLY =
  /^(?<question>Send this exact reply\?)\n\nFrom account: (?<from>.*)\nTo: (?<to>.*)\nSubject: (?<subject>.*)\n\n(?<words>[^]*)\n\n(?<note>No attachments\. This sends one message to Gmail\.)$/;

/** Undefined for every other text: those show as they are. */
export function replyToSend(text: string): ReplyToSend | undefined {
  const {
    question = '',
    from = '',
    to = '',
    subject = '',
    words = '',
    note = '',
  } = REPLY.exec(text)?.groups ?? {};
  if (question === '') return undefined;
  return {
    question,
    facts: [
      ['From account', from],
      ['To', to],
      ['Subject', subject],
    ],
    words,
    note,
  };
}
