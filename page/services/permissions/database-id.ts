import type { Answer } from '../../contract';
import { positiveInteger } from '../tree/nodes';

/** What "permissions:resolve-client-database-id" has found. */
export const databaseIdIn = (answer: Answer<'permissions:resolve-client-database-id'>): number | undefined =>
  positiveInteger(typeof answer === 'object' ? answer?.clientDatabaseId : answer);
