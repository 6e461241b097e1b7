import type { PermissionGroupInfo } from '../../contract';

/** The others are templates and those of server queries, often with the same names. */
export const isNormalGroup = ({ type }: PermissionGroupInfo) => type === 1;
