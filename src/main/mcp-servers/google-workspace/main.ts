/*
 * Runs the Google Workspace tools as a server, provided that an access token is set. The sign-in
 * is made once and shared, while contextFor makes a Google client for the signal it is given.
 */
import { requiredVariable, runToolServer } from '../common/runToolServer.ts';
import { createGoogle, createGoogleSignIn } from './google.ts';
import { googleErrorText } from './googleErrors.ts';
import { googleTools } from './tools.ts';

const accessToken = requiredVariable('GOOGLE_ACCESS_TOKEN');
if (accessToken) {
  const auth = createGoogleSignIn(accessToken, process.env);
  await runToolServer({
    name: 'google-workspace',
    title: 'Google Workspace',
    tools: googleTools,
    contextFor: (signal) => createGoogle(auth, process.env, signal),
    errorText: googleErrorText,
  });
}
