/*
 * Takes the owner off a mailing list by the way that the message itself offers. Its headers are
 * fetched, one method is chosen from them, and then either a request is posted to the list's link
 * or a plain mail is sent. With preview set, the same choice is made, but its sentence comes back
 * before anything is sent.
 */
import { z } from 'zod';
import { googleTool } from '../google.ts';
import { encodeHeader } from '#shared/email/encodedWords.ts';
import { headerOf } from '#main/lib/mail/messagePart.ts';
import { postOneClickUnsubscribe } from '#main/lib/mail/postOneClickUnsubscribe.ts';
import { chooseUnsubscribeMethod } from '#main/lib/mail/unsubscribeMethod.ts';
import { isOneClickSigned } from './isOneClickSigned.ts';
import { gmailIdSchema, requireMessage } from './messages.ts';
import { sendPlainText } from './sendPlainText.ts';

export const unsubscribeTool = googleTool({
  name: 'gmail_unsubscribe',
  description: 'Leave the mailing list that a message came from.',
  input: z.object({
    messageId: gmailIdSchema,
    preview: z.boolean().optional().describe('Only say how'),
  }),
  isReadOnly: false,
  // The application reads from these sentences how it was done.
  async run({ messageId, preview }, { gmail }) {
    const { payload } = await requireMessage(gmail, messageId, 'metadata');
    // The List-Unsubscribe-Post header counts only when isOneClickSigned accepts the payload;
    // otherwise it is withheld here, and a mailto address in List-Unsubscribe can still be chosen.
    const method = chooseUnsubscribeMethod(
      headerOf(payload, 'List-Unsubscribe'),
      isOneClickSigned(payload) ? headerOf(payload, 'List-Unsubscribe-Post') : '',
      headerOf(payload, 'From'),
    );
    switch (method?.kind) {
      case 'one_click': {
        if (preview) return 'With one click.';
        const outcome = await postOneClickUnsubscribe(method.url);
        // A refusal arrives as a value, so without this line the success sentence would follow it.
        if (!outcome.ok) throw new Error(outcome.error);
        return 'Unsubscribed with one click.';
      }
      case 'mailto': {
        const { to, subject, body } = method;
        if (preview) return `By e-mail to ${to}.`;
        await sendPlainText(gmail, { To: encodeHeader(to), Subject: encodeHeader(subject) }, body);
        return `Unsubscribed by e-mail to ${to}.`;
      }
      case undefined:
        throw new Error(
          'This sender offers no way to unsubscribe from here. Open the message in Gmail and use its own link.',
        );
    }
  },
});
