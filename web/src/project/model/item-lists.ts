import { number, oneOf, text } from "../../lib/fields.ts";
import { readAssetRef } from "../../lib/script/read-record.ts";
import type { ImageItem, TextItem } from "../../types/canvas.ts";
import {
  type NodeRemoteTaskSummary,
  REMOTE_TASK_PHASES,
  type RemoteMediaTaskStatus,
  type RemoteRecoveryPhase,
} from "../../types/remote-task.ts";
import { type FieldReaders, knownList, knownRecord } from "./known-fields.ts";

/** One with a status that is unknown here is still an order that may be paid for. */
export const readRemoteTask = knownRecord<NodeRemoteTaskSummary>(
  {
    id: text,
    status: (value) => text(value) as RemoteMediaTaskStatus | undefined,
    phase: oneOf(...REMOTE_TASK_PHASES),
    progress: number,
    submittedAt: number,
    sourceNodeId: text,
    recoveryPhase: oneOf<RemoteRecoveryPhase>("confirming", "fetching"),
  },
  "id",
  "status",
);

const TEXT: FieldReaders<TextItem> = {
  id: text,
  status: oneOf("loading", "success", "error"),
  content: text,
  errorDetails: text,
};
const PICTURE: FieldReaders<ImageItem> = {
  ...TEXT,
  storageKey: text,
  assetRef: readAssetRef,
  naturalWidth: number,
  naturalHeight: number,
  bytes: number,
  mimeType: text,
  remoteTask: readRemoteTask,
};

/** The pictures and texts of a node. Everybody who draws or opens it goes by their ids. */
export const readPictures = knownList(knownRecord(PICTURE, "id"));
export const readTexts = knownList(knownRecord(TEXT, "id", "content"));
