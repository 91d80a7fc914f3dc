/*
 * Lays out the shared controls in titled blocks, in their variants, sizes and states, so that they
 * can be looked at and tried side by side. A few pieces of state in the page component feed
 * several controls at once, which shows that they follow one value from outside. The remaining
 * controls run on their own default values. Nothing here is saved: a reload brings back the
 * starting values, and the sample actions do no more than open a surface or show a notice.
 */
import { Bell, FolderOpen, PenLine, Settings, Trash2 } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { AnchoredPopover } from "../../ui/controls/anchored-popover.tsx";
import { Button } from "../../ui/controls/button.tsx";
import { Checkbox } from "../../ui/controls/checkbox.tsx";
import { confirm } from "../../ui/controls/confirm.tsx";
import { Dialog, DialogContent, DialogDescription, DialogTitle, DialogTrigger } from "../../ui/controls/dialog.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../../ui/controls/dropdown-menu.tsx";
import { EmptyState } from "../../ui/controls/empty-state.tsx";
import { Field } from "../../ui/controls/field.tsx";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { Input } from "../../ui/controls/input.tsx";
import { type NoticeKind, notify } from "../../ui/controls/notify.tsx";
import { NumberField } from "../../ui/controls/number-field.tsx";
import { NumericChoiceGrid } from "../../ui/controls/numeric-choice-grid.tsx";
import { OptionPill } from "../../ui/controls/option-pill.tsx";
import { Progress } from "../../ui/controls/progress.tsx";
import { RadioGroup, RadioGroupItem } from "../../ui/controls/radio-group.tsx";
import { SegmentedChoice } from "../../ui/controls/segmented-choice.tsx";
import { OptionSelect } from "../../ui/controls/select.tsx";
import { SettingsRow, SettingsSection } from "../../ui/controls/settings-section.tsx";
import { Slider } from "../../ui/controls/slider.tsx";
import { Switch } from "../../ui/controls/switch.tsx";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../ui/controls/tabs.tsx";
import { Tag } from "../../ui/controls/tag.tsx";
import { Textarea } from "../../ui/controls/textarea.tsx";
import { Tooltip } from "../../ui/controls/tooltip.tsx";

/**
 * The children wrap in a row, so a control takes its natural width unless it is given one. Wide
 * samples such as SettingsSection and InlineNotice pass w-full to get a line of their own.
 */
const Block = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="flex flex-col gap-3 rounded-2xl border border-border bg-card p-5">
    <h2 className="font-medium text-muted-foreground text-xs">{title}</h2>
    <div className="flex flex-wrap items-center gap-3">{children}</div>
  </section>
);
/**
 * One list serves all four OptionSelects on the page. The 4k entry is marked as disabled, so that
 * the look of an option that can't be chosen is on show as well.
 */
const SIZES = [
  { value: "1k", label: "1024 × 1024" },
  { value: "2k", label: "2048 × 2048" },
  { value: "4k", label: "4096 × 4096", disabled: true },
];
/**
 * Each kind becomes a button that sends a notice of that kind. The type rejects a kind that
 * doesn't exist, but it doesn't report one that is left out, so a new NoticeKind has to be added
 * here by hand.
 */
const NOTICES: NoticeKind[] = ["success", "error", "warning", "info", "loading"];

/** Every control of the kit on one page; only the development server has it. */
export function KitPage() {
  // Ties the popover to its button: the button takes it as ref and AnchoredPopover as anchorRef.
  // It is null until the button is mounted, which does no harm because the popover starts closed.
  const anchor = useRef<HTMLButtonElement>(null);
  // Has two writers: the button flips it, and the popover reports its own changes through
  // onOpenChange. Without the second, the popover could not close itself, since what it shows
  // follows this value.
  const [open, setOpen] = useState(false);
  // Shared by the four size selects, so a choice made in the Choice block shows up in the popover
  // and the dialog too, and also in the small disabled select, which can't be changed directly.
  const [size, setSize] = useState("1k");
  // Starts at 7, which is none of the preset values 1 to 4 but lies within 1 to 15, so the grid
  // has to show a value of its own. The parse function rounds down and then clamps: "2.9" gives 2,
  // "0" gives 1 and "20" gives 15. Text that isn't a number becomes NaN, which passes through min
  // and max and ends as null.
  const [count, setCount] = useState(7);
  // Drives NumberField, Slider and Progress together, so moving the slider changes the typed
  // number and the bar. The bounds 0 and 100 are passed to NumberField alone; Slider and Progress
  // get no range here and use their own.
  const [amount, setAmount] = useState(40);
  // The type argument is needed: from "left" alone the state would be inferred as string, and any
  // text could then be set. With it, the setter takes just the two values that the options offer.
  const [side, setSide] = useState<"left" | "right">("left");
  // Switch, Checkbox, RadioGroup and Tabs are left uncontrolled and keep their own state from
  // their default props. Controls without visible text get an aria-label. The selects inside the
  // popover and the dialog let you check a list that opens over a surface which already floats.
  // The confirm sample drops its answer with void, so agreeing deletes nothing. The texts are
  // written in place and not looked up through t, so they stay the same in every language.
  return (
    <div className="mx-auto grid max-w-280 gap-4 p-8 lg:grid-cols-2">
      <Block title="Button">
        <Button>新建项目</Button>
        <Button variant="outline">Outline</Button>
        <Button variant="secondary">Secondary</Button>
        <Button variant="ghost">Ghost</Button>
        <Button variant="destructive">删除</Button>
        <Button variant="link">Link</Button>
        <Button size="sm" variant="outline">
          Small
        </Button>
        <Button loading>生成中</Button>
        <Button disabled>Disabled</Button>
      </Block>
      <Block title="IconButton, Tooltip, Tag">
        <IconButton icon={PenLine} label="Edit" size="sm" />
        <IconButton icon={PenLine} label="Edit" />
        <IconButton icon={Settings} label="Settings" size="lg" variant="solid" />
        <IconButton icon={Trash2} label="Delete" variant="danger" />
        <IconButton icon={Bell} label="Loading" loading />
        <Tooltip text="A short text beside it">
          <Button variant="outline">Tooltip</Button>
        </Tooltip>
        <Tag>Neutral</Tag>
        <Tag tone="success">Active</Tag>
        <Tag tone="warning">Stale</Tag>
        <Tag tone="danger">Failed</Tag>
        <Tag tone="info">New</Tag>
      </Block>
      <Block title="Text">
        <Field label="接口地址" hint="以 https:// 开头" className="w-56">
          <Input placeholder="https://" />
        </Field>
        <Field label="API Key" error="密钥无效" className="w-56">
          <Input aria-invalid defaultValue="sk-…" />
        </Field>
        <Textarea placeholder="描述主体、风格和用途…" />
      </Block>
      <Block title="Choice">
        <OptionSelect value={size} onChange={setSize} options={SIZES} label="Size" className="w-40" />
        <OptionSelect value={size} onChange={setSize} options={SIZES} label="Size" size="sm" disabled />
        <SegmentedChoice
          value={side}
          onChange={setSide}
          options={[
            { value: "left", label: "左侧" },
            { value: "right", label: "右侧" },
          ]}
        />
        <Switch defaultChecked aria-label="Switch" />
        <Switch aria-label="Switch" />
        <Checkbox defaultChecked aria-label="Checkbox" />
        <Checkbox aria-label="Checkbox" />
        <RadioGroup defaultValue="a" className="flex gap-3">
          <RadioGroupItem value="a" aria-label="A" />
          <RadioGroupItem value="b" aria-label="B" />
        </RadioGroup>
        <NumberField value={amount} onChange={setAmount} min={0} max={100} suffix="%" label="Amount" />
        <Slider value={amount} onChange={setAmount} label="Amount" />
        <Progress value={amount} />
      </Block>
      <Block title="OptionPill, NumericChoiceGrid">
        <OptionPill selected>16:9</OptionPill>
        <OptionPill>9:16</OptionPill>
        <OptionPill disabled title="Not for this model">
          21:9
        </OptionPill>
        <div className="w-full">
          <NumericChoiceGrid
            values={[1, 2, 3, 4]}
            value={count}
            format={String}
            min={1}
            max={15}
            parse={(text) => Math.min(15, Math.max(1, Math.floor(Number(text)))) || null}
            onChange={setCount}
          />
        </div>
      </Block>
      <Block title="Floating">
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button variant="outline">菜单</Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent className="w-44">
            <DropdownMenuItem>
              <PenLine aria-hidden />
              重命名
            </DropdownMenuItem>
            <DropdownMenuItem disabled>不可用</DropdownMenuItem>
            <DropdownMenuSeparator />
            <DropdownMenuItem variant="destructive">
              <Trash2 aria-hidden />
              删除
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
        <Button ref={anchor} variant="outline" onClick={() => setOpen(!open)}>
          AnchoredPopover
        </Button>
        <AnchoredPopover open={open} onOpenChange={setOpen} anchorRef={anchor} ariaLabel="Settings">
          <SettingsSection title="图片设置">
            <OptionSelect value={size} onChange={setSize} options={SIZES} label="Size" />
            <Button size="sm">完成</Button>
          </SettingsSection>
        </AnchoredPopover>
        <Dialog>
          <DialogTrigger asChild>
            <Button variant="outline">Dialog</Button>
          </DialogTrigger>
          <DialogContent>
            <DialogTitle>对话框</DialogTitle>
            <DialogDescription>通知始终显示在对话框上方，并且可以点击。</DialogDescription>
            <OptionSelect value={size} onChange={setSize} options={SIZES} label="Size" />
            <Button onClick={() => notify("info", "对话框上方的通知", { duration: 0 })}>通知</Button>
          </DialogContent>
        </Dialog>
        <Button
          variant="outline"
          onClick={() =>
            void confirm({
              title: "删除画布“夏日海报”？",
              description: "此操作无法撤销。",
              confirmText: "删除",
              danger: true,
            })
          }
        >
          Confirm
        </Button>
        {NOTICES.map((kind) => (
          <Button key={kind} variant="ghost" size="sm" onClick={() => notify(kind, `${kind}：画布已导入`)}>
            {kind}
          </Button>
        ))}
      </Block>
      <Block title="SettingsSection, Tabs">
        <SettingsSection title="显示" description="只影响这台设备。" className="w-full">
          <SettingsRow label="压缩参考图" description="上传前缩小到 2048 像素。">
            <Switch defaultChecked aria-label="压缩参考图" />
          </SettingsRow>
        </SettingsSection>
        <Tabs defaultValue="a" className="w-full">
          <TabsList>
            <TabsTrigger value="a">外观</TabsTrigger>
            <TabsTrigger value="b">记忆</TabsTrigger>
          </TabsList>
          <TabsContent value="a">第一页</TabsContent>
          <TabsContent value="b">第二页</TabsContent>
        </Tabs>
      </Block>
      <Block title="InlineNotice, EmptyState">
        <InlineNotice className="w-full">浏览器已打开，完成授权后会自动继续。</InlineNotice>
        <InlineNotice kind="warning" className="w-full">
          账号数据可能已过期。
        </InlineNotice>
        <InlineNotice kind="error" className="w-full" action={<Button size="sm">重试</Button>}>
          无法开始登录，请检查网络后重试。
        </InlineNotice>
        <EmptyState
          icon={FolderOpen}
          title="还没有项目"
          description="从首页输入框开始一张新画布。"
          className="w-full"
        />
      </Block>
    </div>
  );
}
