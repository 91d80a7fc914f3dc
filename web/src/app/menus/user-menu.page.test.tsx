/*
 * Checks what the account menu shows in each state of the account. Every case puts a state
 * straight into the account store, opens the menu by its trigger and compares texts, both those
 * that must appear and those that must not. The expected texts are Chinese and no language is set
 * here, so the tests rely on the one the page starts with.
 */
import { afterEach, expect, test } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { type PageAccountState, useAccountStore } from "../../generation/sources/account-store.ts";
import type { AccountSnapshot } from "../../lib/desktop/account.ts";
import "../styles.css";
import { UserMenu } from "./user-menu.tsx";

/**
 * The plan is cancelled but has no end date, which brings out the wording for the end of the
 * current period. The balance 12345 is expected as "12,345".
 */
const snapshot: AccountSnapshot = {
  account: { subjectId: "1", email: "lin@example.com", displayName: "林小满", avatarUrl: null },
  subscription: { plan: "pro", status: "active", currentPeriodEndsAt: null, cancelAtPeriodEnd: true },
  usage: { balance: 12345, usedUnits: 678, periodStart: "", periodEnd: "" },
  entitlements: [],
  fetchedAt: "",
};
const GUIDE = "登录 Lumavane";
const SIGN_IN = "使用 Google 登录";
const STALE = "账户数据可能不是最新，当前显示上次成功获取的结果。";

// The store outlives a test, so the state is put back.
afterEach(() => useAccountStore.setState({ account: { state: "signed-out" } }));

/**
 * The last case casts a code outside the known ones, to check that it gets the general error text.
 */
const states: [PageAccountState, trigger: string, shown: string[], hidden: string[]][] = [
  [{ state: "signed-out" }, "登录", [GUIDE, SIGN_IN], ["管理账户与套餐"]],
  [{ state: "signing-in" }, "登录", ["浏览器已打开，授权完成后 Lumavane 会自动继续。", "重试"], [GUIDE, SIGN_IN]],
  [{ state: "loading" }, "登录", ["设置"], [GUIDE, SIGN_IN]],
  [{ state: "loading", previous: snapshot }, "专业版", ["林小满", "12,345"], [GUIDE, STALE]],
  [
    { state: "ready", snapshot },
    "专业版",
    ["lin@example.com", "678", "套餐有效期至：本期结束", "管理账户与套餐"],
    [STALE],
  ],
  [{ state: "stale", snapshot, code: "account_refresh_failed" }, "专业版", ["林小满", STALE], [GUIDE]],
  [
    { state: "error", code: "account_bridge_failed" },
    "登录",
    [GUIDE, "桌面账户服务不可用，请重启 Lumavane。"],
    [SIGN_IN],
  ],
  [{ state: "error", code: "new_code" as "auth_expired" }, "登录", ["账户服务暂时不可用，请稍后重试。"], [SIGN_IN]],
];
/**
 * Named fields instead of tuples let the test title pick out $account.state.
 */
const cases = states.map(([account, trigger, shown, hidden]) => ({ account, trigger, shown, hidden }));
test.each(cases)("the account menu in the state $account.state", async ({ account, trigger, shown, hidden }) => {
  useAccountStore.setState({ account });
  const screen = await render(<UserMenu collapsed={false} onOpenChange={() => {}} />);
  const button = screen.getByRole("button");
  await expect.element(button).toHaveTextContent(trigger);
  await button.click();
  const menu = page.getByRole("dialog");
  for (const text of shown) await expect.element(menu).toHaveTextContent(text);
  // Read at once, without retry, so it has to follow the loop above, which waits until the menu
  // has its content.
  for (const text of hidden) expect(menu.element().textContent).not.toContain(text);
});
