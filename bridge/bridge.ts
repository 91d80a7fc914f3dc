/*
 * Connects to the host and gives the page the finished bridge.
 */
import { createBridge } from "./create-bridge.ts";
import { connectToHost, exposeToPage } from "./transport/connect.ts";

exposeToPage("lumavane", createBridge(connectToHost()));
