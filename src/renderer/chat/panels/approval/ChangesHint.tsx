/** What is typed while an approval is open does not change it: it has to be declined first. */
export const ChangesHint = ({ cancelLabel }: { cancelLabel: string }) => (
  <>
    Want changes instead? Choose <b>{cancelLabel}</b>, then tell me what to adjust in the message box below.
  </>
);
