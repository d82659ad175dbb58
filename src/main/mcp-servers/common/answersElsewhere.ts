/** What each mail service says of its search, so that nobody is reminded of what he has answered long ago. */
export const ANSWERS_ELSEWHERE =
  'People also answer from other addresses and under new subjects: search their names before you say that they have not.';
