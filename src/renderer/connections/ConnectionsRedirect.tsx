import { Navigate } from 'react-router';

/** Connections and their marketplace are one section of the settings. */
export const ConnectionsRedirect = () => <Navigate to="/settings?section=connections" replace />;
