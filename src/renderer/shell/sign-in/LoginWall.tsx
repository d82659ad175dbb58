/*
 * Greets an owner who has to sign in, with the form set inside GatePage.
 */
import { GatePage } from './GatePage.tsx';
import { LoginForm } from './LoginForm.tsx';

export function LoginWall() {
  return (
    <GatePage>
      <h1 className="text-page">Get Great Work Done</h1>
      <p className="kind mt-2">Welcome to Tavrin</p>
      <LoginForm />
    </GatePage>
  );
}
