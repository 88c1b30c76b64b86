import { build } from '../../platform/device';

const url = build.extra('tripUploadUrl');

/** The upload server of this build; empty when it uploads nothing. */
export const TRIP_UPLOAD_URL = typeof url === 'string' ? url : '';
